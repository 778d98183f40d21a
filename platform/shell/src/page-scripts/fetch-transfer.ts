/**
 * Fetches the bytes of a transfer straight into memory of their size. `arrayBuffer()` collects them in
 * pieces first, which takes twice the memory.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export async function fetchTransfer(url: string): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(url);
  const bytes = new Uint8Array(Number(response.headers.get("content-length")));
  if (bytes.length === 0) return bytes;
  const reader = response.body!.getReader({ mode: "byob" });
  const { value } = await reader.read(bytes, { min: bytes.length });
  return value!;
}
