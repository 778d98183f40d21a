/**
 * Runs in a page: waits until the page has the size of its view, but at most half a second, because
 * pages in a minimised window are not resized.
 */
export async function waitForSize({ width, height }: { width: number; height: number }) {
  const isReached = () => Math.abs(innerWidth - width) <= 1 && Math.abs(innerHeight - height) <= 1;
  for (let tries = 100; tries > 0 && !isReached(); tries--) {
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}
