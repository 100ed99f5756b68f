import { createRequire } from 'node:module'
import type { OtherWindows } from './types.ts'

/**
 * A window as described by the native module. Every method may throw, for example because some windows don't belong to
 * a process.
 */
interface SystemWindow {
  id(): number
  pid(): number
  appName(): string
  title(): string
  isMinimized(): boolean
  captureImage(): Promise<{ toPng(): Promise<Uint8Array>; toRaw(): Promise<Uint8Array> }>
}

const PIXEL_BYTES = 4
/** How many pixels of an image are checked to detect that it is black */
const SAMPLES = 20_000

function listSystemWindows(): SystemWindow[] {
  // This native module can't be bundled, so it is loaded at run time. It throws if there is no display.
  const load = createRequire(import.meta.url)
  const { Window } = load('node-screenshots') as { Window: { all(): SystemWindow[] } }
  return Window.all()
}

const valueOrFallback = <T>(ask: () => T, other: T): T => {
  try {
    return ask()
  } catch {
    return other
  }
}

/**
 * Lists and captures the windows of other programs. `own` returns the IDs of this application's processes, whose
 * windows are left out.
 */
export function openOtherWindows(
  own: () => Promise<ReadonlySet<number>>,
  all: () => SystemWindow[] = listSystemWindows,
): OtherWindows {
  async function others() {
    const ours = await own()
    return all()
      .map((window) => ({ window, pid: valueOrFallback(() => window.pid(), 0) }))
      .filter(({ pid }) => !ours.has(pid))
      .map(({ window, pid }) => ({
        window,
        // The process ID is included because the system reuses the numbers of closed windows.
        id: `${pid}-${valueOrFallback(() => window.id(), 0)}`,
        title: valueOrFallback(() => window.title(), ''),
        app: valueOrFallback(() => window.appName(), ''),
      }))
  }
  return {
    async permission() {
      if (process.platform !== 'darwin') return 'unknown'
      // macOS omits the titles of windows until the user allows access to them.
      const found = await others().catch(() => [])
      return found.some(({ title }) => title) ? 'granted' : 'not-determined'
    },
    async list() {
      return (await others()).map(({ id, title, app }) => ({ id, name: title || app }))
    },
    async picture(id) {
      const found = (await others()).find((each) => each.id === id)
      if (!found) return null
      const image = await found.window.captureImage()
      return isBlack(await image.toRaw()) ? 'covered' : image.toPng()
    },
  }
}

/** Whether an image is completely black. Some systems capture a window that is covered by others as a black image. */
function isBlack(pixels: Uint8Array): boolean {
  const step = Math.max(1, Math.floor(pixels.length / PIXEL_BYTES / SAMPLES)) * PIXEL_BYTES
  for (let at = 0; at < pixels.length; at += step)
    if (pixels[at] || pixels[at + 1] || pixels[at + 2]) return false
  return true
}
