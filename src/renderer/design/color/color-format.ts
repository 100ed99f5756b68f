const KEY = 'mirelo-color-format'

/** How colours are written in fields and copies: as was chosen last on this machine. */
export function colorFormat(): string {
  try {
    return localStorage.getItem(KEY) ?? 'hex'
  } catch {
    return 'hex'
  }
}

export function keepColorFormat(format: string): void {
  try {
    localStorage.setItem(KEY, format)
  } catch {
    // it holds for this picker
  }
}
