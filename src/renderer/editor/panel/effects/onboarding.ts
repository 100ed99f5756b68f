import { keep, kept } from '../../../kept.ts'

const KEY = 'mirelo.shadersExplained'
let done = false

/** Whether the card that explains shaders was answered, here or in an earlier session. */
export const onboardingDone = (): boolean => done || kept(KEY) === '1'

export function finishOnboarding(): void {
  done = true
  keep(KEY, '1')
}
