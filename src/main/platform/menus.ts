import type { MessageFromHost } from '../../shared/page-messages.ts'
import type { BrowserWindow } from './browser-window.ts'
import { Events } from './events.ts'
import type { PlatformCore } from './platform-core.ts'
import type { AppWindow, MenuEvents, MenuItem, Menus, View } from './types.ts'

const handlesShortcut = (item: MenuItem) =>
  item.accelerator !== undefined && item.registered !== false && item.enabled !== false

/** Stores the menu bar's items and their shortcuts, and shows pop-up menus in windows. */
export class BrowserMenus extends Events<MenuEvents> implements Menus {
  keys: string[] = []
  leaving: string[] = []
  #layer: PlatformCore
  #bar: MenuItem[] = []
  #items = new Map<string, MenuItem>()
  #telling = false

  constructor(layer: PlatformCore) {
    super()
    this.#layer = layer
  }

  bar() {
    return this.#bar
  }

  setBar(items: MenuItem[]) {
    this.#bar = items
    this.#items.clear()
    const visit = (list: MenuItem[]) => {
      for (const item of list) {
        if (item.id) this.#items.set(item.id, item)
        if (item.submenu) visit(item.submenu)
      }
    }
    visit(items)
    this.#sendShortcuts()
  }

  /**
   * Sends the shortcuts of all enabled items to the pages. The shortcut of a disabled item isn't included, so that
   * pages and text fields can use its keys.
   */
  #sendShortcuts() {
    const taken = [...this.#items.values()].filter(handlesShortcut)
    const keys = [...new Set(taken.map((item) => item.accelerator!))]
    if (String(keys) === String(this.keys)) return
    this.keys = keys
    this.leaving = taken.filter(({ leaves }) => leaves).map((item) => item.accelerator!)
    for (const view of this.#layer.views.values()) view.sendKeys()
    for (const window of this.#layer.windows.values()) window.sendToHostPage({ t: 'keys', keys })
  }

  updateItem(id: string, changes: { enabled?: boolean; checked?: boolean }) {
    const item = this.#items.get(id)
    if (!item) return
    const before = handlesShortcut(item)
    Object.assign(item, changes)
    if (handlesShortcut(item) === before || this.#telling) return
    // Dozens of items are updated at once. Send the shortcuts only once afterwards.
    this.#telling = true
    queueMicrotask(() => {
      this.#telling = false
      this.#sendShortcuts()
    })
  }

  runShortcut(accelerator: string, focused: View | null) {
    const item = [...this.#items.values()].find(
      (one) => one.accelerator === accelerator && handlesShortcut(one),
    )
    if (item?.id) this.emit('command', { id: item.id, accelerator: true, focused })
  }

  async popup(window: AppWindow, items: MenuItem[], x: number, y: number): Promise<string | null> {
    const host = window as BrowserWindow
    if (host.closed) return null
    const id = this.#layer.number()
    // The page below the menu keeps the focus, and passes on key presses to the menu.
    const below = host.focusedView
    below?.send({ t: 'lend', on: true })
    const pick = await new Promise<string | null>((done) => {
      const end = host.ask({ t: 'menu', id, items, x, y }, (message: MessageFromHost) => {
        end()
        done(message.t === 'picked' ? message.pick : null)
      })
    })
    below?.send({ t: 'lend', on: false })
    return pick
  }
}
