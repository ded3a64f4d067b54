// The text in a file that doesn't have to say how it is encoded.

/** UTF-8, unless a byte-order mark says UTF-16 or the bytes plainly are in an older encoding. */
export function decodeText(bytes: Uint8Array, older = 'windows-1252'): string {
  const mark = (bytes[0]! << 8) | bytes[1]!
  if (mark === 0xfffe || mark === 0xfeff)
    return new TextDecoder(mark === 0xfffe ? 'utf-16le' : 'utf-16be').decode(bytes)
  const text = new TextDecoder().decode(bytes)
  if (!text.includes('\ufffd')) return text
  // A few broken bytes among many good letters are damage, not another encoding.
  const broken = text.length - text.replaceAll('\ufffd', '').length
  const good = text.replace(/[\p{ASCII}\ufffd]+/gu, '').length
  return good > broken ? text : new TextDecoder(older).decode(bytes)
}

export function decodeHtml(bytes: Uint8Array): string {
  const head = new TextDecoder().decode(bytes.subarray(0, 4096))
  try {
    return decodeText(bytes, /<meta[^>]*charset=["']?([\w-]+)/i.exec(head)?.[1])
  } catch {
    // The page names an encoding that doesn't exist.
    return decodeText(bytes)
  }
}
