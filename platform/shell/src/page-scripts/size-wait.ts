/**
 * Runs in a page: waits until the page is as large as its view. In a window that draws nothing, such as
 * a minimised one, pages learn of no new size; then the wait ends all the same.
 */
export async function waitForSize({ width, height }: { width: number; height: number }) {
  const isReached = () => Math.abs(innerWidth - width) <= 1 && Math.abs(innerHeight - height) <= 1;
  for (let tries = 100; tries > 0 && !isReached(); tries--) {
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}
