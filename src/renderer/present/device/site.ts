/**
 * Returns an invented domain name for the address field of the simulated browser. It is based on the file's name:
 * "Summer Sale" becomes "summer-sale.com".
 */
export function createPlaceholderDomain(fileName: string): string {
  const name = fileName
    .replaceAll('ı', 'i')
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
  return `${name || 'example'}.com`
}
