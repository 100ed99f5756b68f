/** A menu entry as the main process sends it to the page that draws the menu. */
export interface MenuItemData {
  id?: string
  label?: string
  type?: 'normal' | 'checkbox' | 'radio' | 'separator' | 'submenu'
  checked?: boolean
  enabled?: boolean
  visible?: boolean
  accelerator?: string
  /** Label of the shortcut on the user's keyboard, if it differs from `accelerator`. */
  keys?: string
  submenu?: MenuItemData[]
}
