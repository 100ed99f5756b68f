/** An address for the prototype's site, made of its file's name, as its readers may have it one day. */
export function siteOf(fileName: string): string {
  const name = fileName
    .replaceAll('ı', 'i')
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
  return `${name || 'example'}.com`
}
