// Runs inside a sandbox: executes published templates over the snapshot of an instance.
;(() => {
  'use strict'

  class TemplateError extends Error {
    constructor(type, message) {
      super(message)
      this.type = type
    }
  }

  const EXPORT = /\bexport\s+default\b/g
  const IMPORT =
    /^((?:\s|\/\/.*|\/\*[^]*?\*\/|var __codeConnectBatch = .*)*)import\s+(\w+)\s+from\s+['"]vuzir['"]/

  /** A module as a function. "export default" may stand in a text of it too: the right one leaves no other behind. */
  function compile(template) {
    const source = template.replace(IMPORT, "$1const $2 = require('vuzir')")
    let failure = new SyntaxError('The template exports nothing')
    for (const { index, 0: text } of source.matchAll(EXPORT)) {
      const body = `${source.slice(0, index)}module.exports =${source.slice(index + text.length)}`
      try {
        // its own names may be those of the parameters
        return new Function('vuzir', 'require', 'module', `(() => {${body}\n})()`)
      } catch (error) {
        failure = error
      }
    }
    throw failure
  }

  const textSection = (code) => ({ type: 'CODE', code })
  /** What stands in a template's code, as sections. */
  function sectionsOf(value) {
    if (value == null) return []
    if (value instanceof Layer) return value.executeTemplate().example
    if (Array.isArray(value)) return value.flatMap(sectionsOf)
    if (typeof value === 'object' && typeof value.type === 'string') return [value]
    return [textSection(String(value))]
  }
  /** Neighbouring pieces of code are one. */
  function joined(sections) {
    const list = []
    for (const section of sections) {
      const last = list.at(-1)
      if (last?.type === 'CODE' && section.type === 'CODE') last.code += section.code
      else list.push({ ...section })
    }
    return list
  }
  const code = (texts, ...values) =>
    joined(texts.flatMap((text, i) => [textSection(text), ...sectionsOf(values[i])]))

  function* inside(node) {
    for (const child of node.children) {
      yield child
      yield* inside(child)
    }
  }

  let templates = {}
  const pascal = (name) =>
    (
      name
        .split('/')
        .at(-1)
        .match(/[a-z\d]+/gi) ?? []
    )
      .map((word) => word[0].toUpperCase() + word.slice(1))
      .join('') || 'Component'

  class Layer {
    #node
    constructor(node) {
      this.#node = node
      this.id = node.id
      this.name = node.name
      this.type = node.type
      this.visible = node.visible
      if (node.text !== undefined) this.textContent = node.text
    }
    get children() {
      return this.#node.children.map((child) => new Layer(child))
    }

    #property(name, ...types) {
      const props = this.#node.props ?? {}
      const key = Object.hasOwn(props, name)
        ? name
        : Object.keys(props).find((each) => each.split('#', 1)[0] === name)
      if (key === undefined)
        throw new TemplateError('PROPERTY_NOT_FOUND', `${this.name} has no property “${name}”`)
      if (!types.includes(props[key].type))
        throw new TemplateError('PROPERTY_TYPE_MISMATCH', `“${name}” of ${this.name} is ${props[key].type}`)
      return props[key]
    }
    getString(name) {
      return this.#property(name, 'TEXT', 'VARIANT').value ?? ''
    }
    /** Variants called "true" and "false" count too. */
    getBoolean(name, choices) {
      const { value } = this.#property(name, 'BOOL', 'VARIANT')
      const is = typeof value === 'string' ? /^(true|yes|on)$/i.test(value) : value === true
      return choices ? choices[String(is)] : is
    }
    getEnum(name, choices) {
      const { value } = this.#property(name, 'VARIANT')
      return Object.hasOwn(choices, value) ? choices[value] : undefined
    }
    /** Null while it's empty. */
    getInstanceSwap(name) {
      const { layer } = this.#property(name, 'INSTANCE_SWAP')
      return this.#find((node) => node.id === layer)
    }

    #find(fits) {
      for (const node of inside(this.#node)) if (fits(node)) return new Layer(node)
      return null
    }
    #named(name, type) {
      const found = this.#find((node) => node.name === name && node.type === type)
      if (!found) throw new TemplateError('CHILD_LAYER_NOT_FOUND', `${this.name} holds no layer “${name}”`)
      return found
    }
    findText(name) {
      return this.#named(name, 'TEXT')
    }
    findInstance(name) {
      return this.#named(name, 'INSTANCE')
    }

    hasCodeConnect() {
      return Object.hasOwn(templates, this.#node.mapping)
    }
    /** What the instance's own template writes; only its name where that may not stand inside another. */
    executeTemplate() {
      const node = this.#node
      const entry = this.hasCodeConnect() ? templates[node.mapping] : undefined
      const name = entry?.component || pascal(node.mainName || node.name)
      const bare = { example: [{ type: 'INSTANCE', name, guid: node.id }], imports: [], metadata: {} }
      if (!entry) return bare
      try {
        const made = run(node)
        const nestable = made.metadata.nestable ?? entry.nestable
        if (!nestable) return { ...bare, metadata: made.metadata }
        for (const line of made.imports) imports.add(line)
        return made
      } catch (error) {
        // the others around it still show
        return { ...bare, example: [{ type: 'ERROR', message: error.message }] }
      }
    }
  }

  let imports = new Set()
  function run(node) {
    const module = { exports: undefined }
    const vuzir = { code, selectedInstance: new Layer(node) }
    const require = (name) => {
      if (name === 'vuzir') return vuzir
      throw new Error(`“${name}” isn't available to templates`)
    }
    compile(templates[node.mapping].template)(vuzir, require, module)
    const { example, imports: lines = [], metadata = {} } = module.exports ?? {}
    return { example: joined(sectionsOf(example)), imports: lines.map(String), metadata }
  }

  globalThis.__ccRun = ({ root, templates: entries }) => {
    templates = entries
    imports = new Set()
    try {
      const made = run(root)
      return { sections: made.example, imports: [...new Set([...made.imports, ...imports])] }
    } catch (error) {
      if (error?.message === 'interrupted') throw error
      return {
        error: { type: error?.type ?? 'TEMPLATE_EXECUTION_ERROR', message: String(error?.message ?? error) },
      }
    }
  }
})()
