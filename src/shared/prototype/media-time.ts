/** Times within a video, as people read and type them. */

/** "0:07", "12:30", and "0:01.5" where a time lies between two seconds: a field must not lose it. */
export function formatMediaTime(seconds: number): string {
  const hundredths = Number.isFinite(seconds) ? Math.max(0, Math.round(seconds * 100)) : 0
  const rest = String(hundredths % 100)
    .padStart(2, '0')
    .replace(/0+$/, '')
  const whole = Math.floor(hundredths / 100)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}${rest && `.${rest}`}`
}

/** Seconds from "7", "1.5", "1:30" or "1:02:03.5"; null for anything else. */
export function parseMediaTime(text: string): number | null {
  const clean = text.trim().replace(',', '.')
  if (!/^(?:\d+:){0,2}(?:\d+(?:\.\d*)?|\.\d+)$/.test(clean)) return null
  return clean.split(':').reduce((sum, part) => sum * 60 + Number(part), 0)
}
