import { t } from '../../shared/i18n/index.ts'

/** Makes the browser download the bytes as a file. */
export function downloadBytes(
  bytes: Uint8Array,
  fileName: string,
  mimeType = 'application/octet-stream',
): void {
  const address = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mimeType }))
  const link = Object.assign(document.createElement('a'), { href: address, download: fileName, hidden: true })
  document.body.append(link)
  link.click()
  link.remove()
  // release the URL later, because the browser reads the bytes only after the click has returned
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

/** Returns the name without characters that some operating systems don't allow in file names. */
export function safeFileName(name: string): string {
  const plain = Array.from(name, (character) => (character < ' ' ? ' ' : character)).join('')
  return plain.replace(/[\\/:*?"<>|]+/g, ' ').trim() || t('Untitled')
}

export const figFileName = (name: string): string => `${safeFileName(name)}.fig`
