/** Text of another program as ours: page breaks and vertical tabs end lines, and what no font draws stays away. */
export const plainText = (text: string): string =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/\n?\f|\v/g, '\n')
    .replace(/[\0-\x08\x0e-\x1f\x7f\ufeff]/g, '')
