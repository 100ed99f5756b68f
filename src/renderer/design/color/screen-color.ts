import { createContext } from 'react'
import type { Rgba } from '../../../shared/design/color.ts'

/**
 * React context with a function that converts a colour picked from the screen to the colour space of the edited
 * document.
 */
export const ScreenColorConverter = createContext((color: Rgba): Rgba => color)
