import { createRequire } from 'node:module'
import type { OtherWindows } from './types.ts'

/** Some windows belong to no process, and each of these calls may throw. */
interface SystemWindow {
  id(): number
  pid(): number
  appName(): string
  title(): string
  isMinimized(): boolean
  captureImage(): Promise<{ toPng(): Promise<Uint8Array>; toRaw(): Promise<Uint8Array> }>
}

const PIXEL_BYTES = 4
/** Of its pixels so many are looked at. */
const SAMPLES = 20_000

function systemWindows(): SystemWindow[] {
  // native code, which no bundle can hold; it throws where there is no display
  const load = createRequire(import.meta.url)
  const { Window } = load('node-screenshots') as { Window: { all(): SystemWindow[] } }
  return Window.all()
}

const tried = <T>(ask: () => T, other: T): T => {
  try {
    return ask()
  } catch {
    return other
  }
}

/** The windows of other programs. `own` answers the processes whose windows are this application's. */
export function openOtherWindows(
  own: () => Promise<ReadonlySet<number>>,
  all: () => SystemWindow[] = systemWindows,
): OtherWindows {
  async function others() {
    const ours = await own()
    return all()
      .map((window) => ({ window, pid: tried(() => window.pid(), 0) }))
      .filter(({ pid }) => !ours.has(pid))
      .map(({ window, pid }) => ({
        window,
        // the system gives the numbers of closed windows to others
        id: `${pid}-${tried(() => window.id(), 0)}`,
        title: tried(() => window.title(), ''),
        app: tried(() => window.appName(), ''),
      }))
  }
  return {
    async permission() {
      if (process.platform !== 'darwin') return 'unknown'
      // until it is allowed, macOS leaves out the titles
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

/** Where nothing keeps what lies below other windows, the system answers it as black. */
function isBlack(pixels: Uint8Array): boolean {
  const step = Math.max(1, Math.floor(pixels.length / PIXEL_BYTES / SAMPLES)) * PIXEL_BYTES
  for (let at = 0; at < pixels.length; at += step)
    if (pixels[at] || pixels[at + 1] || pixels[at + 2]) return false
  return true
}
