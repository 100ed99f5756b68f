/** Two digits this soon after each other in ms are one number. */
export const OPACITY_KEY_WINDOW_MS = 500

export interface DigitPress {
  digit: number
  time: number
}

/**
 * The opacity that a digit asks for: 5 is 50 %, 0 is 100 %; soon after another digit, 4 5 is 45 % and 0 0 is 0 %.
 * `buffer` goes into the next call; empty, the next digit starts anew.
 */
export function opacityForDigit(
  buffer: DigitPress | null,
  digit: number,
  time: number,
): { buffer: DigitPress | null; opacity: number } {
  if (buffer && time - buffer.time <= OPACITY_KEY_WINDOW_MS)
    return { buffer: null, opacity: (buffer.digit * 10 + digit) / 100 }
  return { buffer: { digit, time }, opacity: digit === 0 ? 1 : digit / 10 }
}
