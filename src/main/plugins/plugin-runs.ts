import { createPluginWindowCsp, effectiveAllowedDomains } from '../../shared/plugins/allowed-domains.ts'
import type { FramePage, View } from '../platform/types.ts'

interface Run {
  id: string
  owner: View
  /** The domains to which the plugin may send requests */
  domains: string[]
  /** The page in the plugin's window; null while the window is closed */
  html: string | null
}

const RUN_ID = /^[a-z0-9-]{1,60}$/
const MAX_RUNS = 200
const MAX_UI_HTML_BYTES = 20 * 1024 * 1024

const stringsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []

/**
 * The plugins that are running, with the domains that each may access. A view can only control the plugins that it has
 * started itself.
 */
export class PluginRuns {
  #runs = new Map<string, Run>()
  #followed = new WeakSet<View>()

  registerOrUpdateRun(owner: View, input: Record<string, unknown>): Run {
    const { runId: id, dev } = input
    if (typeof id !== 'string' || !RUN_ID.test(id))
      throw new Error('plugins: a run id is lower-case letters, digits and hyphens')
    const known = this.#runs.get(id)
    if (known && known.owner !== owner) throw new Error('plugins: that run belongs to another view')
    if (!known && this.#runs.size >= MAX_RUNS) throw new Error('plugins: too many plugin runs')
    const domains = effectiveAllowedDomains(
      stringsOf(input.allowedDomains),
      stringsOf(input.devAllowedDomains),
      dev === true,
    )
    const run = { id, owner, domains, html: known?.html ?? null }
    this.#runs.set(id, run)
    this.#follow(owner)
    return run
  }

  /** Ends the plugins of a view when its page is reloaded, closed or crashes. */
  #follow(view: View) {
    if (this.#followed.has(view)) return
    this.#followed.add(view)
    const endAll = () => {
      for (const run of this.#runs.values()) if (run.owner === view) this.#runs.delete(run.id)
    }
    view.on('navigated', endAll)
    view.on('gone', endAll)
    view.on('destroyed', endAll)
  }

  storeUiHtml(owner: View, input: Record<string, unknown>): string {
    const { html } = input
    if (typeof html !== 'string') throw new Error('plugins:open-ui: no html')
    if (Buffer.byteLength(html) > MAX_UI_HTML_BYTES)
      throw new Error('plugins:open-ui: the UI is larger than 20 MB')
    const run = this.registerOrUpdateRun(owner, input)
    run.html = html
    return run.id
  }

  closeUi(owner: View, id: unknown): void {
    const run = this.#findRunOf(owner, id)
    if (run) run.html = null
  }

  end(owner: View, id: unknown): void {
    const run = this.#findRunOf(owner, id)
    if (run) this.#runs.delete(run.id)
  }

  #findRunOf(owner: View, id: unknown): Run | null {
    const run = this.#runs.get(String(id))
    return run?.owner === owner ? run : null
  }

  requireRunOf(owner: View, runId: unknown): Run {
    const run = this.#findRunOf(owner, runId)
    if (!run) throw new Error("plugins: this plugin run isn't registered (plugins:begin-run)")
    return run
  }

  /** Returns the page that is shown in a plugin's window, or null if the window isn't open. */
  page(id: string): FramePage | null {
    const run = this.#runs.get(id)
    return run && run.html !== null ? { html: run.html, policy: createPluginWindowCsp(run.domains) } : null
  }
}
