/*
 * Gives an agent a screenshot of another application's window, which the user picks from a list
 * with previews. The returned handler checks the permission, gets a window id from an earlier pick
 * or a new question, and then takes and encodes the picture. Picked ids are kept per chat and
 * shared by all calls of the same handler. Expected failures, such as a refusal or a closed
 * window, are returned as error results that tell the agent what to do or what happened.
 */
import type { AppWindowChoice, ConsentAnswer, ConsentQuestion } from '../../../../shared/agents/questions.ts'
import { describeAccessTarget, REACH_TOOL_BY_NAME } from '../../../../shared/agents/reach/tools.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { ImageProcessor } from '../../../pictures/index.ts'
import type { OtherWindows } from '../../../platform/types.ts'
import type { OutsideCallContext, OutsideToolHandler } from '../outside-access.ts'

export interface WindowsParts {
  windows: OtherWindows
  pictures: Pick<ImageProcessor, 'make'>
  ask(turnId: string, question: ConsentQuestion, signal: AbortSignal): Promise<ConsentAnswer>
}

const NEEDS_PERMISSION =
  'Mirelo may not see other windows yet. The owner can allow it in the system settings, under Screen Recording, and then has to open Mirelo anew.'
const NOT_PICKED = "The owner didn't pick a window. Don't call this again for this request."
const COVERED =
  'That window lies below others, and this screen shows only what is on top. Ask the owner to bring it to the front, then call again.'
const MOST_WINDOWS = 40
const MOST_NAME = 120
const THUMB = 320
const SIDES = { least: 320, most: 2560, usual: 1600 }
/**
 * Larger PNG files are replaced by a JPEG. The limit is 3,670,016 bytes.
 */
const MOST_PNG = 3.5 * 1024 * 1024

/** Creates the handler for the tool that shows agents a window of another application. The user picks the window. */
export function createWindowCaptureHandler(services: WindowsParts): OutsideToolHandler {
  const { windows, pictures } = services
  /** Ids of the windows that were picked in each chat since the application started. */
  const picked = new Map<string, Set<string>>()

  async function choices(): Promise<AppWindowChoice[]> {
    // Windows without a name are removed first, so that they don't use up places in the list.
    const named = (await windows.list()).filter(({ name }) => name.trim()).slice(0, MOST_WINDOWS)
    const shown = await Promise.all(
      named.map(async ({ id, name }) => {
        // A window whose picture fails is left out, without failing the whole list.
        const bytes = await windows.picture(id).catch(() => null)
        // A covered window can still be picked, as the user may bring it to the front before its
        // screenshot is taken.
        if (bytes === 'covered') return [{ id, name: name.slice(0, MOST_NAME), thumb: '' }]
        const thumb = bytes && (await pictures.make({ bytes, side: THUMB, format: 'jpeg', quality: 70 }))
        if (!thumb) return []
        const data = Buffer.from(thumb.bytes).toString('base64')
        return [{ id, name: name.slice(0, MOST_NAME), thumb: `data:image/jpeg;base64,${data}` }]
      }),
    )
    // Each window gave a list of one entry or none, so flattening drops the missing ones and keeps
    // the order.
    return shown.flat()
  }

  /** Asks the user to pick a window. The call's time limit is paused until they have decided. */
  async function pick(
    args: Record<string, unknown>,
    context: OutsideCallContext,
  ): Promise<string | ToolResult> {
    const list = await choices().catch(() => null)
    if (!list) return createErrorResult(NEEDS_PERMISSION)
    // Read after listing, because an empty list can mean either that no windows are open or that
    // they may not be seen.
    const permission = await windows.permission()
    if (list.length === 0)
      return createErrorResult(
        permission === 'granted' || permission === 'unknown'
          ? 'There are no other app windows to see. Ask the owner to open the app first.'
          : NEEDS_PERMISSION,
      )
    const tool = 'capture_app_window'
    const { action } = REACH_TOOL_BY_NAME.get(tool)!
    const access = { capability: 'apps', action, target: describeAccessTarget(tool, {}), windows: list }
    const goOn = context.holdClock()
    // A question that fails or is aborted counts as a refusal, and the clock goes on in either
    // case.
    const { allow, windowId } = await services
      .ask(context.turn.id, { tool, args, access }, context.signal)
      .catch((): ConsentAnswer => ({ allow: false }))
      .finally(goOn)
    // Only an id from the list that was shown is accepted.
    return allow && list.some(({ id }) => id === windowId) ? windowId! : createErrorResult(NOT_PICKED)
  }

  return async (name, args, context) => {
    if (name !== 'capture_app_window') return createErrorResult(`Unknown tool: ${name}`)
    // Any other state goes on, and pick reports if the windows can't be listed.
    if (['denied', 'restricted'].includes(await windows.permission()))
      return createErrorResult(NEEDS_PERMISSION)
    const { chatId } = context.turn
    const known = picked.get(chatId) ?? new Set()
    picked.set(chatId, known)
    const isAlways = context.policy === 'allow'
    const wanted = typeof args.windowId === 'string' ? args.windowId : ''
    // An earlier pick counts only under the "allow" policy and in the same chat. An unknown id
    // leads to the question instead of an error.
    const id = isAlways && known.has(wanted) ? wanted : await pick(args, context)
    if (typeof id !== 'string') return id
    known.add(id)

    // Looked up again, since the window may have been closed while the user was deciding. A failed
    // listing ends in the same error as a closed window.
    const window = (await windows.list().catch(() => [])).find((each) => each.id === id)
    const bytes = window && (await windows.picture(id).catch(() => null))
    if (bytes === 'covered') return createErrorResult(COVERED)
    // A missing, unreadable or zero size becomes 1600. Others are kept within the limits: 100
    // becomes 320, and 5000 becomes 2560.
    const given = Math.round(Number(args.maxSize)) || SIDES.usual
    const side = Math.min(SIDES.most, Math.max(SIDES.least, given))
    const png = bytes && (await pictures.make({ bytes, side, format: 'png' }))
    if (!window || !bytes || !png) return createErrorResult("That window isn't open any more.")
    const isSmall = png.bytes.length < MOST_PNG
    // The JPEG is made from the original bytes at the same size, not from the PNG.
    const picture = isSmall ? png : await pictures.make({ bytes, side, format: 'jpeg', quality: 80 })
    if (!picture) return createErrorResult("That window can't be seen.")
    const mimeType = isSmall ? 'image/png' : 'image/jpeg'
    const data = Buffer.from(picture.bytes).toString('base64')
    // The window's name and picture come from another application, so they are wrapped as
    // untrusted. The note with the id is added outside the wrapper.
    const { content } = createUntrustedResult('app-window', `Window: ${window.name.slice(0, MOST_NAME)}`, [
      { type: 'image', data, mimeType },
    ])
    const later = isAlways ? '' : ' — the owner picks again each time'
    const text = `Screenshot ${picture.width} × ${picture.height} px. windowId: ${id} (pass it to see this window again${later}).`
    return { content: [...content, { type: 'text', text }] }
  }
}
