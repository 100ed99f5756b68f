import { keep, kept } from '../../../kept.ts'

const KEY = 'mirelo.shadersExplained'
let done = false

/** Whether the user has already closed the card that introduces shaders, now or in an earlier session. */
export const onboardingDone = (): boolean => done || kept(KEY) === '1'

export function finishOnboarding(): void {
  done = true
  keep(KEY, '1')
}
