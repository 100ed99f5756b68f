const KEY = 'mirelo.shadersExplained'
let done = false

/** Whether the card that explains shaders was answered, here or in an earlier session. */
export function onboardingDone(): boolean {
  try {
    return done || localStorage.getItem(KEY) === '1'
  } catch {
    return done
  }
}

export function finishOnboarding(): void {
  done = true
  try {
    localStorage.setItem(KEY, '1')
  } catch {
    // it shows again in the next session, then
  }
}
