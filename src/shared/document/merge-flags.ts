// Flags that tell other clients how to merge a change with their own. They are sent in the message's `ackID`, which has
// no other use.
import type { Message } from '../schema/index.ts'

/** The message repeats another client's change. `ackIdForRepeat` adds the number of that change. */
export const REPEATS_CHANGE = 1
/**
 * The message changes the positions of layers relative to their parents, so that layers which were just moved stay
 * where the user dropped them on the page.
 */
export const KEEPS_PAGE_POSITIONS = 2
/** The message moves layers into another parent, but leaves them at the same position on the page. */
export const MOVES_NOTHING_ON_PAGE = 4

export const isRepeatedChange = ({ ackID = 0 }: Message): boolean => ackID % 2 === 1
/**
 * Returns the `ackID` for a message that repeats the change with the number `changeNumber`. The room, which is the
 * shared file's live session, numbers all changes.
 */
export const ackIdForRepeat = (changeNumber: number): number => REPEATS_CHANGE + 2 * changeNumber
/**
 * Returns the number of the change that a message repeats. If the message doesn't repeat a change, returns the
 * message's number, `ownNumber`.
 */
export const originalChangeNumber = (message: Message, ownNumber: number): number =>
  isRepeatedChange(message) ? (message.ackID! - REPEATS_CHANGE) / 2 : ownNumber
