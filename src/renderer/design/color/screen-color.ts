import { createContext } from 'react'
import type { Rgba } from '../../../shared/design/color.ts'

/** Converts a colour that was picked from the screen to the colour space of the edited document. */
export const ScreenColorConverter = createContext((color: Rgba): Rgba => color)
