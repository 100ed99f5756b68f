// What a change means for others who change the same at that moment, told by its `ackID`: nobody else reads
// that field.
import type { Message } from '../schema/index.ts'

/** It repeats a colleague's change. Where it says which frame of the room that was, see `repeatOf`. */
export const AGAIN = 1
/** It gives layers that somebody moved just now another place in their parents, so that they stay where they were put. */
export const KEPT = 2
/** It puts layers into something else and moves none of them on the page. */
export const STILL = 4

export const isRepeat = ({ ackID = 0 }: Message): boolean => ackID % 2 === 1
export const repeatOf = (frame: number): number => AGAIN + 2 * frame
/** The frame that a message repeats, or its own number for what is new. */
export const sourceOf = (message: Message, frame: number): number =>
  isRepeat(message) ? (message.ackID! - AGAIN) / 2 : frame
