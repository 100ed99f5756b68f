import { createContext } from 'react'
import type { Rgba } from '../../../shared/design/color.ts'

/** What a colour of the screen is in the numbers that are edited around here: a document may have its own. */
export const FromScreen = createContext((color: Rgba): Rgba => color)
