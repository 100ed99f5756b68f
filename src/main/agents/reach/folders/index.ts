import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { OutsideToolHandler } from '../outside-access.ts'
import { type Grants, OFF_LIMITS } from './granted-paths.ts'
import { listFiles } from './list-files.ts'
import { readFile } from './read-file.ts'
import { searchFiles } from './search-files.ts'

type Run = (args: Record<string, unknown>, grants: Grants, signal: AbortSignal) => Promise<ToolResult>

const TOOLS: ReadonlyMap<string, Run> = new Map([
  ['list_local_files', listFiles],
  ['read_file', readFile],
  ['search_local_files', searchFiles],
])

/**
 * Creates the handler for the tools that read in folders which the user has granted. `forbiddenFolders` are folders
 * that are never read, such as this application's own data.
 */
export const createFoldersHandler =
  (forbiddenFolders: readonly string[]): OutsideToolHandler =>
  async (name, args, { settings, signal }) => {
    const run = TOOLS.get(name)
    if (!run) return createErrorResult(`Unknown tool: ${name}`)
    try {
      return await run(args, { folders: settings.files.folders, closed: forbiddenFolders }, signal)
    } catch (error) {
      // don't pass on the system's message: it contains real paths, also those behind links
      const { code } = error as NodeJS.ErrnoException
      return createErrorResult(
        code === 'ELOOP' ? OFF_LIMITS : `The file or folder can't be read${code ? ` (${code})` : ''}.`,
      )
    }
  }
