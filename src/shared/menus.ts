/** A menu as it travels from main to the page that draws it. */
export interface MenuItemData {
  id?: string
  label?: string
  type?: 'normal' | 'checkbox' | 'radio' | 'separator' | 'submenu'
  checked?: boolean
  enabled?: boolean
  visible?: boolean
  accelerator?: string
  submenu?: MenuItemData[]
}
