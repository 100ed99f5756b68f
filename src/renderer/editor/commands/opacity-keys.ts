/** Two digits that are typed within this time, in ms, form one number. */
export const OPACITY_KEY_WINDOW_MS = 500

export interface DigitPress {
  digit: number
  time: number
}

/**
 * Returns the opacity for a typed digit: 5 means 50 %, and 0 means 100 %. Two digits in quick succession form one
 * number: 4 5 means 45 %, and 0 0 means 0 %. Pass the returned `buffer` to the next call; if it is null, the next digit
 * starts a new number.
 */
export function opacityFromDigits(
  previousPress: DigitPress | null,
  digit: number,
  time: number,
): { buffer: DigitPress | null; opacity: number } {
  if (previousPress && time - previousPress.time <= OPACITY_KEY_WINDOW_MS)
    return { buffer: null, opacity: (previousPress.digit * 10 + digit) / 100 }
  return { buffer: { digit, time }, opacity: digit === 0 ? 1 : digit / 10 }
}
