/*
 * Describes the gallery's sections as plain data, tying an id and a title to the component that
 * draws the section. Code that reads the list needs no knowledge of the single sections.
 */
import type { ComponentType } from 'react'
import { Buttons } from './Buttons.tsx'
import { Choices } from './Choices.tsx'
import { Colors } from './Colors.tsx'
import { Fields } from './Fields.tsx'
import { Files } from './Files.tsx'
import { Icons } from './Icons.tsx'
import { Layers } from './Layers.tsx'
import { Menus } from './Menus.tsx'
import { Numbers } from './Numbers.tsx'
import { Panels } from './Panels.tsx'
import { Small } from './Small.tsx'

import { Strip } from './Strip.tsx'
import { Tools } from './Tools.tsx'

export interface GallerySection {
  id: string
  title: string
  /**
   * Holds the component itself, not a rendered element. It is typed without props, so a section
   * has to get its data by itself.
   */
  Section: ComponentType
}

/**
 * The array is readonly and its order is deliberate data, not sorted by id or title. Ids should
 * stay unique so that one can stand for a section.
 */
export const SECTIONS: readonly GallerySection[] = [
  { id: 'buttons', title: 'Buttons', Section: Buttons },
  { id: 'fields', title: 'Text fields, tabs', Section: Fields },
  { id: 'choices', title: 'Choices, sliders', Section: Choices },
  { id: 'numbers', title: 'Numbers', Section: Numbers },
  { id: 'colors', title: 'Colours, paints', Section: Colors },
  { id: 'menus', title: 'Menus, selects', Section: Menus },
  { id: 'panels', title: 'Dialogs, popovers', Section: Panels },
  { id: 'layers', title: 'Rows, side panels', Section: Layers },
  { id: 'tools', title: 'Tool bars', Section: Tools },
  { id: 'files', title: 'Files, places', Section: Files },
  { id: 'strip', title: 'Tab strip', Section: Strip },
  { id: 'small', title: 'Small pieces', Section: Small },
  { id: 'icons', title: 'Icons', Section: Icons },
]
