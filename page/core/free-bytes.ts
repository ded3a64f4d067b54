import { isTooLarge } from '../../common/large-arrays'

/** Frees a large array: sent to nobody, it ends at once. The browser by itself would keep it for minutes. */
export function freeBytes({ buffer }: Uint8Array): void {
  // No message takes it.
  if (isTooLarge(buffer)) return void (buffer as ArrayBuffer).transfer?.(0)
  const { port1, port2 } = new MessageChannel()
  port1.postMessage(null, [buffer as ArrayBuffer])
  port1.close()
  port2.close()
}
