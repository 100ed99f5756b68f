/*
 * Opens a window filled by a single view and keeps that view fitted to it. Resizing and appearance
 * changes both lead to a new layout. A close request destroys the window without asking, and the
 * `closed` event then destroys the view and tells the owner through `onClosed`.
 */
import { t } from '../../shared/i18n/index.ts'
import type { AppWindow, View } from '../platform/types.ts'
import type { TabNeeds } from '../tabs/needs.ts'
import { backgroundColorOf } from '../views.ts'
import { MIN_WINDOW_SIZE } from './controller.ts'
import { installCrashReload } from './reload-after-crash.ts'
import type { Bounds } from './session.ts'

export type WelcomeNeeds = Pick<TabNeeds, 'platform' | 'look' | 'views' | 'questions'>

/** The window shown instead of the file windows while no user is signed in. */
export class WelcomeWindow {
  readonly #win: AppWindow
  readonly #view: View
  readonly #needs: WelcomeNeeds
  /**
   * The latest known position and size, starting with those the window was opened with.
   */
  #last: Bounds

  constructor(needs: WelcomeNeeds, bounds: Bounds, onClosed: () => void) {
    const { platform, look, views, questions } = needs
    const theme = look.theme().resolved
    this.#needs = needs
    this.#last = bounds
    this.#win = platform.openWindow({
      bounds,
      minimum: MIN_WINDOW_SIZE,
      background: backgroundColorOf('welcome', theme),
      dark: theme === 'dark',
      title: 'Mirelo',
    })
    this.#view = views.create('welcome', { id: 'welcome', win: this.#win }, null, 'welcome')
    installCrashReload(this.#view, async () => {
      const answer = await questions.askAfterRepeatedCrashes(this.#win, t('Welcome'))
      // Once the window is closed, the line below returns false, so the page isn't reloaded.
      if (answer === 'close') await this.close()
      return !this.#win.closed
    })
    this.#win.on('resize', () => this.#layout())
    this.#win.on('closeRequest', () => void this.close())
    this.#win.on('closed', () => {
      this.#view.destroy()
      onClosed()
    })
    // Places the view for the first time, without waiting for a resize.
    this.#layout()
  }

  #layout() {
    const { width, height } = this.#win.content
    const { zoom } = this.#needs.look
    this.#view.place({ rect: { x: 0, y: 0, width, height }, zoom, shown: true, layer: 0 })
  }

  /** Applies a changed theme or interface size. */
  applyAppearance() {
    const theme = this.#needs.look.theme().resolved
    const colour = backgroundColorOf('welcome', theme)
    this.#win.setTheme(theme === 'dark', colour)
    this.#view.setBackground(colour, theme === 'dark')
    this.#layout()
  }

  focus() {
    this.#win.focus()
  }

  whenShown(): Promise<void> {
    return this.#needs.platform.whenShown(this.#win)
  }

  async bounds(): Promise<Bounds> {
    // If the platform can't tell the bounds, the last known ones are returned, so this never
    // rejects.
    this.#last = await this.#win.bounds().catch(() => this.#last)
    return this.#last
  }

  /**
   * May be called repeatedly: a window that has already closed isn't destroyed again.
   */
  close(): Promise<void> {
    return this.#win.closed ? Promise.resolve() : this.#win.destroy()
  }
}
