/*
 * Stops a tool call that needs confirmation until the owner has answered. The result null lets the
 * call go on, and an error result ends it with a text for the agent. Calls outside a chat turn
 * have no card to ask on, so the listed tools are refused there and the others pass.
 */
import { confirmationFor, OUTSIDE_CLIENT_REFUSED } from '../../shared/agents/questions.ts'
import { errorResult } from '../../shared/agents/tool-call.ts'
import { type NameSources, ownersWords } from './owner-words.ts'
import type { ConsentQuestions } from './questions.ts'
import type { Road } from './router.ts'

/** Puts to the owner what can't be taken back. Somebody's own agent works under their eyes and asks them itself. */
export const ownersRoad =
  (questions: ConsentQuestions, names: NameSources): Road =>
  async (call) => {
    const { name, args, turn, signal } = call
    const confirmation = confirmationFor(name, args)
    if (!confirmation) return null
    if (!turn)
      return OUTSIDE_CLIENT_REFUSED.has(name)
        ? errorResult(
            `${name} needs the owner's confirmation in Mirelo's Agents chat: ask them to do it in the app, or from an Agents chat.`,
          )
        : null
    // Only the card gets the looked-up names; the refusal below quotes the general target.
    const confirm = { ...confirmation, target: await ownersWords(confirmation, call, names) }
    const { allow } = await questions.ask(turn.id, { tool: name, confirm }, signal)
    if (allow) return null
    return errorResult(
      `The owner didn't allow ${name} (${confirmation.target}). Don't call it again for this request.`,
    )
  }
