import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'

const SETTING_KEY = 'mirelo.shadersExplained'
let isDoneThisSession = false

/** Whether the user has already closed the card that introduces shaders, now or in an earlier session. */
export const isShaderOnboardingDone = (): boolean => isDoneThisSession || readDeviceValue(SETTING_KEY) === '1'

export function finishShaderOnboarding(): void {
  isDoneThisSession = true
  writeDeviceValue(SETTING_KEY, '1')
}
