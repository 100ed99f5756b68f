import { readDeviceValue, writeDeviceValue } from '../../../kept.ts'

const SETTING_KEY = 'mirelo.shadersExplained'
let isDoneThisSession = false

/** Whether the user has already closed the card that introduces shaders, now or in an earlier session. */
export const onboardingDone = (): boolean => isDoneThisSession || readDeviceValue(SETTING_KEY) === '1'

export function finishOnboarding(): void {
  isDoneThisSession = true
  writeDeviceValue(SETTING_KEY, '1')
}
