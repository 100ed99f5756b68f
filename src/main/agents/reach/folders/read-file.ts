import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { IMAGE_EXTENSION, isBinary } from './file-types.ts'
import { type Grants, resolveGrantedPath } from './granted-paths.ts'
import { checkSameFile, withCheckedFile } from './open-safely.ts'

const MIB = 1024 * 1024
const MOST_IMAGE = 4 * MIB
/** Number of characters reserved for a result's first line, in addition to the file's path. */
const MAX_FIRST_LINE = 200

/** Reads a file for an agent: an image, or the part of a text that starts at `offset`. */
export async function readFile(args: Record<string, unknown>, grants: Grants): Promise<ToolResult> {
  const found = await resolveGrantedPath(args.path, grants)
  if (!found.ok) return createErrorResult(found.reason)
  const { real } = found
  // repeat the path as the agent has written it, because the real file name may contain untrusted text
  const given = String(args.path).trim()
  return withCheckedFile(real, async (file) => {
    await checkSameFile(file, real)
    const stat = await file.stat()
    if (stat.isDirectory()) return createErrorResult(`${given} is a folder: list_local_files lists it.`)
    if (!stat.isFile()) return createErrorResult(`${given} isn't a regular file.`)
    const isImage = IMAGE_EXTENSION.test(real)
    if (isImage && stat.size > MOST_IMAGE) return createErrorResult(`${given} is a picture larger than 4 MB.`)
    if (stat.size > REACH_LIMITS.files.fileBytes)
      return createErrorResult(`${given} is ${Math.round(stat.size / MIB)} MB: too large to read.`)
    const bytes = await file.readFile()
    const { length: size } = bytes
    const mimeType = isImage ? detectImageType(bytes) : null
    // check the content as well: models refuse the whole result if an image is invalid
    if (mimeType)
      return createUntrustedResult(`files:${real}`, `${real} (${size} B)`, [
        { type: 'image', data: bytes.toString('base64'), mimeType },
      ])
    if (isBinary(bytes))
      return createErrorResult(`${given} is a binary file (${size} B): it can't be read as text.`)
    return createTextPartResult(real, size, bytes.toString('utf8'), Number(args.offset))
  })
}

function createTextPartResult(
  realPath: string,
  byteSize: number,
  text: string,
  startOffset: number,
): ToolResult {
  const { length } = text
  const offset = Math.min(length, Math.max(0, Math.round(startOffset) || 0))
  // the part must fit into a result together with its first line, or else its end would be cut off
  let end = Math.min(length, offset + REACH_LIMITS.text - MAX_FIRST_LINE - realPath.length)
  if (end < length && isHighSurrogate(text.charCodeAt(end - 1))) end--
  const isWhole = offset === 0 && end === length
  const head = [
    `${realPath} (${byteSize} B)`,
    isWhole ? '' : `, characters ${offset}–${end} of ${length}`,
    end < length ? ` — read on with offset ${end}` : '',
  ].join('')
  return createUntrustedResult(`files:${realPath}`, `${head}\n${text.slice(offset, end)}`)
}

const isHighSurrogate = (code: number) => code >= 0xd800 && code < 0xdc00
