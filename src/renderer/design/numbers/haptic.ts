import type { CommonBridge } from '../../../shared/bridge.ts'

/** One tick of a trackpad that can be felt; nothing elsewhere. */
export function hapticTick(): void {
  ;(window as { quorix?: Partial<CommonBridge> }).quorix?.haptics?.tick()
}
