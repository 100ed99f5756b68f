/** Detects file types from the first bytes. Each function returns null for files that it doesn't recognise. */

const hasTextAt = (bytes: Uint8Array, text: string, at = 0): boolean => {
  if (bytes.length < at + text.length) return false
  for (let i = 0; i < text.length; i++) if (bytes[at + i] !== text.charCodeAt(i)) return false
  return true
}

export type ImageType = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif'

export function detectImageType(bytes: Uint8Array): ImageType | null {
  if (hasTextAt(bytes, '\x89PNG\r\n\x1a\n')) return 'image/png'
  if (hasTextAt(bytes, '\xff\xd8\xff')) return 'image/jpeg'
  if (hasTextAt(bytes, 'RIFF') && hasTextAt(bytes, 'WEBP', 8)) return 'image/webp'
  return hasTextAt(bytes, 'GIF87a') || hasTextAt(bytes, 'GIF89a') ? 'image/gif' : null
}

export function detectAudioType(bytes: Uint8Array): string | null {
  if (hasTextAt(bytes, 'RIFF') && hasTextAt(bytes, 'WAVE', 8)) return 'audio/wav'
  if (hasTextAt(bytes, 'ftyp', 4)) return 'audio/mp4'
  if (hasTextAt(bytes, 'ID3')) return 'audio/mpeg'
  if (bytes.length < 2 || bytes[0] !== 0xff) return null
  // MP3 and AAC files start with the same eleven bits. Only in AAC files, the two bits for the layer are 0.
  if ((bytes[1]! & 0xf6) === 0xf0) return 'audio/aac'
  return (bytes[1]! & 0xe0) === 0xe0 ? 'audio/mpeg' : null
}

export function detectVideoType(bytes: Uint8Array): string | null {
  if (hasTextAt(bytes, '\x1a\x45\xdf\xa3')) return 'video/webm'
  if (bytes.length < 12 || !hasTextAt(bytes, 'ftyp', 4)) return null
  return hasTextAt(bytes, 'qt  ', 8) ? 'video/quicktime' : 'video/mp4'
}

/**
 * Decodes base64, also from a data URL, with line breaks or in the URL-safe alphabet. Returns null if the text is empty
 * or isn't base64.
 */
export function decodeBase64(text: string): Uint8Array<ArrayBuffer> | null {
  const plain = text.replace(/^data:[^;,]*;base64,/, '').replace(/\s+/g, '')
  if (!/^[A-Za-z0-9+/_-]+={0,2}$/.test(plain)) return null
  try {
    const decoded = atob(plain.replaceAll('-', '+').replaceAll('_', '/'))
    return Uint8Array.from(decoded, (character) => character.charCodeAt(0))
  } catch {
    return null
  }
}
