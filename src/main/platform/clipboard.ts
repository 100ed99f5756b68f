import { execFile } from 'node:child_process'
import type { SystemClipboard } from './types.ts'

type Command = readonly [program: string, ...args: string[]]
interface Tool {
  /** The environment variable that is set if the desktop supports this tool */
  needs: string
  list: Command
  read(type: string): Command
}

const XCLIP: Command = ['xclip', '-selection', 'clipboard', '-out', '-target']
const TOOLS: readonly Tool[] = [
  {
    needs: 'WAYLAND_DISPLAY',
    list: ['wl-paste', '--list-types'],
    read: (type) => ['wl-paste', '--no-newline', '--type', type],
  },
  { needs: 'DISPLAY', list: [...XCLIP, 'TARGETS'], read: (type) => [...XCLIP, type] },
]

/** How long to wait for the clipboard's content. It comes from the program in which it was copied, which may hang. */
const READ_TIMEOUT_MS = 2000
const LIST_BYTES = 100_000

/**
 * Gives access to the system's clipboard through command-line tools of the desktop. Without these tools the clipboard
 * counts as empty.
 */
export function openClipboard(env: NodeJS.ProcessEnv = process.env): SystemClipboard {
  const ask = ([program, ...args]: Command, most: number) =>
    new Promise<Buffer | null>((answer) => {
      const options = { encoding: 'buffer', env, maxBuffer: most, timeout: READ_TIMEOUT_MS } as const
      execFile(program, args, options, (error, out) => answer(error || out.length === 0 ? null : out))
    })
  return {
    async listTypes() {
      for (const tool of TOOLS.filter(({ needs }) => env[needs])) {
        const list = await ask(tool.list, LIST_BYTES)
        if (!list) continue
        const types = [...new Set(list.toString('latin1').split('\n').filter(Boolean))]
        return { types, read: (type, most) => ask(tool.read(type), most) }
      }
      return { types: [], read: async () => null }
    },
  }
}
