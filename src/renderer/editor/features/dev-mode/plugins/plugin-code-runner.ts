/*
 * Keeps at most one code-generating plugin as the current run and asks it for the code of a layer.
 * A request reuses the run if the plugin is the same, and otherwise stops it and starts the other
 * one. Failures come back as a text to show, and the plugin's result is checked before it is used.
 */
import type { PluginLanguage } from '../../../../../shared/dev/panel/code.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { TYPE_FIELDS, toNodeHandle } from '../../../plugins/host/nodes.ts'
import type { CodeBlock } from '../../../plugins/interface/vuzir.d.ts'
import type { PluginRun } from '../../../plugins/run/run.ts'
import { editorPluginsOf } from '../../plugins/plugins.ts'

export type GeneratedCode = { blocks: readonly CodeBlock[] } | { error: string }

/**
 * Runs the plugin that generates code for the panel. There is only one at a time, and it runs as long as its code is
 * shown.
 */
export class PluginCodeRunner {
  readonly #ed: EditorController
  #id: string | null = null
  /**
   * Holds the promise and not the run, so that requests made during the start share one run.
   */
  #run: Promise<PluginRun | null> = Promise.resolve(null)

  constructor(ed: EditorController) {
    this.#ed = ed
  }

  async generateLayerCode(
    { pluginId, pluginName, value }: PluginLanguage,
    layerId: string,
  ): Promise<GeneratedCode> {
    const run = await this.#runningPlugin(pluginId)
    // Read after the wait, because the layer may have changed or gone while the plugin was
    // starting.
    const node = this.#ed.engine.readNode(layerId, { fields: TYPE_FIELDS })
    if (!run || !node) return { error: t('{name} couldn’t be started', { name: pluginName }) }
    const { result, error } = await run.generateCode(toNodeHandle(node), value)
    if (error) return { error }
    const text = (given: unknown) => (typeof given === 'string' ? given : '')
    // Plugins can return anything. A result that isn't an array gives no blocks, and a field that
    // isn't a string becomes empty.
    const blocks = Array.isArray(result) ? (result as readonly Partial<CodeBlock>[]) : []
    return {
      blocks: blocks.map((block) => ({
        title: text(block?.title),
        code: text(block?.code),
        language: text(block?.language),
      })),
    }
  }

  async #runningPlugin(id: string) {
    if (this.#id !== id) return this.#start(id)
    const asked = this.#run
    const run = await asked
    if (!run || run.running) return run
    // The plugin has ended by itself. Start it again, unless another call has already done that.
    return this.#run === asked ? this.#start(id) : this.#run
  }

  #start(id: string) {
    // Must come first, because it clears both fields that are set below.
    this.stop()
    const plugins = editorPluginsOf(this.#ed)
    const entry = plugins.entries().find(({ ref }) => ref.id === id)
    this.#id = id
    this.#run = entry ? plugins.run(entry.ref, '', { mode: 'codegen' }) : Promise.resolve(null)
    return this.#run
  }

  stop(): void {
    // Chained to the promise, so a plugin that is still starting is closed once it has started.
    void this.#run.then((run) => run?.close())
    this.#id = null
    this.#run = Promise.resolve(null)
  }
}
