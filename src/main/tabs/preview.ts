import type { TabPreviewCard } from '../../shared/bridge.ts'
import { tabCalls } from '../../shared/calls/tabs.ts'
import { size } from '../../shared/design/tokens.ts'
import { sendEventToPages } from '../calls.ts'
import type { View } from '../platform/types.ts'
import type { TabNeeds, TabWindow } from './needs.ts'
import { isPageTab } from './state.ts'
import type { TabManager } from './tab-manager.ts'
import { getDisplayTitle } from './tab-manager.ts'

/** Size of the preview card's view in CSS pixels, with space for the card's shadow. */
const PREVIEW_SIZE = { width: 260, height: 260 }

/** Builds the content of a tab's preview card. Returns null if the tab has no card. */
async function buildPreviewCard(
  tabs: TabManager,
  tabId: string,
  immediate: boolean,
): Promise<TabPreviewCard | null> {
  const tab = tabs.tab(tabId)
  if (!tab || isPageTab(tab)) return null
  let image: string | null = null
  let time: TabPreviewCard['time'] = tab.viewedAt ? { kind: 'viewed', at: tab.viewedAt } : null
  const runtime = tabs.loadedTabs.get(tabId)
  const usage = runtime && !runtime.crashed ? runtime.view.memoryMb() : Promise.resolve(null)
  if (tab.kind === 'file' && tabs.needs.store.running) {
    const file = await tabs.needs.store.client.workspace.getFile(tab.fileKey).catch(() => null)
    if (file?.thumbnail) image = `/_thumb/${file.fileKey}.png?v=${file.thumbnail.version}`
    if (file) time = { kind: 'edited', at: file.updatedAt }
  }
  const mb = await usage
  const freed = runtime ? undefined : tabs.freedMemory.get(tabId)
  const memory: TabPreviewCard['memory'] =
    mb !== null ? { kind: 'usage', mb } : freed !== undefined ? { kind: 'freed', mb: freed } : null
  const kind = tab.kind === 'prototype' ? 'prototype' : 'design'
  return { tabId, title: getDisplayTitle(tab), kind, image, time, memory, immediate }
}

/**
 * The preview card below the tab strip, shown while the pointer is over a tab. Its page is created for the first card
 * and then reused.
 */
export class TabPreviewView {
  view: View | null = null
  #needs: Pick<TabNeeds, 'look' | 'views'>
  #ctl: TabWindow
  #shownTabId: string | null = null
  /**
   * Increased whenever the pointer enters a tab or the card is hidden. If it has changed while a card was being built,
   * that card is outdated and isn't shown.
   */
  #hoverCount = 0
  #listening = false
  #pendingCard: TabPreviewCard | null | undefined
  #x = 0

  constructor(needs: Pick<TabNeeds, 'look' | 'views'>, ctl: TabWindow) {
    this.#needs = needs
    this.#ctl = ctl
  }

  async handleTabHover(tabId: string | null, x: number, isKeyboardFocus: boolean) {
    const turn = ++this.#hoverCount
    if (!tabId) return this.hide()
    const card = await buildPreviewCard(this.#ctl.tabs, tabId, isKeyboardFocus || this.#shownTabId !== null)
    if (turn !== this.#hoverCount || this.#ctl.closed) return
    if (!card) return this.hide()
    const view = this.view && !this.view.destroyed ? this.view : this.#make()
    this.#x = x
    this.#place(view, x, this.#listening)
    this.#send(card)
    this.#shownTabId = card.tabId
  }

  #make(): View {
    const view = this.#needs.views.create('tabbar', this.#ctl, null, 'tabpreview')
    this.view = view
    this.#listening = false
    view.on('navigated', () => {
      this.#listening = false
    })
    // destroy the crashed view; the next card creates a new one
    view.on('gone', () => view.destroy())
    view.on('ready', () => {
      this.#listening = true
      if (this.#pendingCard !== undefined) sendEventToPages([view], tabCalls, 'onPreview', this.#pendingCard)
      this.#pendingCard = undefined
      // shown only now, because an unpainted view would cover the page with a white rectangle
      if (this.#shownTabId !== null) this.#place(view, this.#x, true)
    })
    return view
  }

  #place(view: View, x: number, shown: boolean) {
    const { zoom } = this.#needs.look
    const width = Math.round(PREVIEW_SIZE.width * zoom)
    const height = Math.round(PREVIEW_SIZE.height * zoom)
    const left = Math.max(0, Math.min(Math.round(x * zoom), this.#ctl.win.content.width - width))
    const rect = { x: left, y: Math.round(size.tabbar * zoom), width, height }
    view.place({ rect, zoom, shown, layer: 2 })
  }

  #send(card: TabPreviewCard | null) {
    if (this.#listening && this.view) sendEventToPages([this.view], tabCalls, 'onPreview', card)
    else this.#pendingCard = card
  }

  hide() {
    this.#hoverCount++
    if (this.#shownTabId === null || !this.view) return
    this.#shownTabId = null
    this.#send(null)
    this.#place(this.view, 0, false)
  }

  destroy() {
    this.#hoverCount++
    this.view?.destroy()
  }
}
