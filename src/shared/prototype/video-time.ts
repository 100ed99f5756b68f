/** Converts times within a video between seconds and text. */

/**
 * Formats seconds as "0:07" or "12:30". Fractions are included, as in "0:01.5", so that a text field doesn't lose them.
 */
export function formatMediaTime(seconds: number): string {
  const hundredths = Number.isFinite(seconds) ? Math.max(0, Math.round(seconds * 100)) : 0
  const rest = String(hundredths % 100)
    .padStart(2, '0')
    .replace(/0+$/, '')
  const whole = Math.floor(hundredths / 100)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}${rest && `.${rest}`}`
}

/** Parses "7", "1.5", "1:30" or "1:02:03.5" into seconds. Returns null for any other text. */
export function parseMediaTime(text: string): number | null {
  const clean = text.trim().replace(',', '.')
  if (!/^(?:\d+:){0,2}(?:\d+(?:\.\d*)?|\.\d+)$/.test(clean)) return null
  return clean.split(':').reduce((sum, part) => sum * 60 + Number(part), 0)
}
