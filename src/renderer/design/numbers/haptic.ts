import type { CommonBridge } from '../../../shared/bridge.ts'

/** Makes one tick that the user can feel on a trackpad with haptic feedback. Does nothing on other devices. */
export function hapticTick(): void {
  ;(window as { quorix?: Partial<CommonBridge> }).quorix?.haptics?.tick()
}
