import type { ComponentType } from 'react'
import { Buttons } from './Buttons.tsx'
import { Fields } from './Fields.tsx'
import { Icons } from './Icons.tsx'
import { Menus } from './Menus.tsx'
import { Small } from './Small.tsx'

export interface GallerySection {
  id: string
  title: string
  Section: ComponentType
}

export const SECTIONS: readonly GallerySection[] = [
  { id: 'buttons', title: 'Buttons', Section: Buttons },
  { id: 'fields', title: 'Text fields, tabs', Section: Fields },
  { id: 'menus', title: 'Menus, selects', Section: Menus },
  { id: 'small', title: 'Small pieces', Section: Small },
  { id: 'icons', title: 'Icons', Section: Icons },
]
