/** A menu as it travels from main to the page that draws it. */
export interface MenuItemData {
  id?: string
  label?: string
  type?: 'normal' | 'checkbox' | 'radio' | 'separator' | 'submenu'
  checked?: boolean
  enabled?: boolean
  visible?: boolean
  accelerator?: string
  /** How the accelerator reads on the user's keyboard, where that differs from what it is called. */
  keys?: string
  submenu?: MenuItemData[]
}
