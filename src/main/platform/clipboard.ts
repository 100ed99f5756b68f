import { execFile } from 'node:child_process'
import type { SystemClipboard } from './types.ts'

type Command = readonly [program: string, ...args: string[]]
interface Tool {
  /** Set where the tool has something to talk to */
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

/** The program that copied answers by itself, and may hang. */
const PATIENCE_MS = 2000
const LIST_BYTES = 100_000

/** Read through the desktop's own tools. Without them it counts as empty. */
export function openClipboard(env: NodeJS.ProcessEnv = process.env): SystemClipboard {
  const ask = ([program, ...args]: Command, most: number) =>
    new Promise<Buffer | null>((answer) => {
      const options = { encoding: 'buffer', env, maxBuffer: most, timeout: PATIENCE_MS } as const
      execFile(program, args, options, (error, out) => answer(error || out.length === 0 ? null : out))
    })
  return {
    async flavours() {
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
