// Runs inside a plugin's machine: makes the objects that plugins call from the list of members.
;(() => {
  'use strict'
  // The list of members and the bridge to the host have to be on the global object before this
  // script runs. Both are deleted from it at once, so that plugin code, which shares this global
  // object, finds neither; the functions below keep them in their closure.
  const { __members: members } = globalThis
  delete globalThis.__members
  const bridge = globalThis.__bridge
  delete globalThis.__bridge
  // `forms` belongs to the bridge and is completed further down with `node` and `idOf`.
  const { decode, forms } = bridge

  /**
   * What came without being asked for: names with a search's nodes, and properties of the node that is being read.
   * Nothing else can change the document while a plugin's code runs, so they count until it writes something itself or
   * is entered anew.
   */
  const names = new Map()
  // Values of the node in `reading` that were fetched but not yet asked for, by property name.
  let ahead = {}
  const forget = () => {
    if (names.size > 0) names.clear()
    ahead = {}
  }
  // Operations that leave the fetched values valid. Any other operation clears them, even one that
  // only reads, such as `page.current`. An operation that changes the document must not be listed
  // here, or plugins would read old values after it.
  const READS = new Set(['node.get', 'node.getAll', 'node.descendants', 'node.find', 'node.pluginData'])
  const call = (op, ...args) => {
    if (!READS.has(op)) forget()
    return bridge.call(op, ...args)
  }

  /** The node that is being read, the properties that were asked of it, and those of the one before. */
  let reading
  // Both sets start out as the same empty one, so the first node has nothing to fetch ahead.
  let asked = new Set()
  let before = asked
  /** Whoever goes through many nodes asks each for the same: one call brings all that the last one was asked for. */
  const read = (node, name) => {
    // Suppose a plugin reads x and width of node A, then x of node B. The change of node makes
    // `before` hold x and width, so one call asks for "x,width" of B, and B's width then needs no
    // call of its own.
    if (reading !== node) {
      reading = node
      before = asked
      asked = new Set()
      // The node's type may lack a property that the last one had, so only names that this node
      // has are asked for.
      const others = [...before].filter((other) => other !== name && other in node)
      ahead = others.length > 0 ? call('node.getAll', node.id, [name, ...others].join()) : {}
    }
    asked.add(name)
    // Tests for the key, not the value, because null, false or 0 are valid answers. After a write
    // `ahead` is empty, so the same node is then asked for one property at a time.
    if (!Object.hasOwn(ahead, name)) return call('node.get', node.id, name)
    const value = ahead[name]
    // the plugin may change what it got, and ask again for what is true
    delete ahead[name]
    return value
  }

  // The async function turns an error thrown by `run` into a rejected promise. It isn't an arrow
  // function, because methods such as `getDevResourcesAsync` need the `this` of their caller.
  const later = (run) =>
    async function (...args) {
      return run.apply(this, args)
    }
  /** Calls whose names say so answer with a promise, also where the host is done at once. */
  const asNamed = (name, run) => (name.endsWith('Async') ? later(run) : run)

  const readOnly = (object, name) => {
    throw new Error(`Cannot assign to read only property '${String(name)}' of object '${object.type}'`)
  }
  /**
   * What objects of the interface inherit last. Only names that they don't have get so far, and an author hears of a
   * misspelt one also in code that isn't strict.
   */
  const known = (refuse) =>
    new Proxy(
      {},
      {
        // `object` is the one that the plugin assigned to, not the proxy, so `refuse` can name it
        // or use its id.
        set(_target, name, value, object) {
          refuse(object, name, value)
        },
      },
    )

  // ----- nodes

  class Node {
    /**
     * Private, so plugins can't change which node the object stands for. Calls to the host take
     * the id from here through the getter.
     */
    #id
    constructor(id) {
      this.#id = id
    }
    get id() {
      return this.#id
    }
    set id(_id) {
      readOnly(this, 'id')
    }
    toString() {
      return this.#id
    }
  }
  // The proxy takes the place of `Object.prototype` behind `Node.prototype`. Reads pass through it
  // to a plain object, so inherited methods such as `hasOwnProperty` still work.
  Object.setPrototypeOf(
    Node.prototype,
    known((_node, name) => {
      throw new Error(`object is not extensible: cannot set '${String(name)}'`)
    }),
  )
  const descendants = (node, criteria) => {
    // The answer holds three lists in the same order. `nodeOf` stores the names, so that reading
    // `name` of the nodes found needs no further calls.
    const { ids, types, names } = JSON.parse(call('node.descendants', node.id, criteria))
    return ids.map((id, i) => nodeOf(id, types[i], names[i]))
  }
  // Members that the list marks as "script": they are written here because they reorder arguments,
  // take functions or accept objects in place of ids. They rely on `this` being the node.
  const own = {
    getPluginData(key) {
      return call('node.pluginData', this.id, null, key)
    },
    setPluginData(key, value) {
      call('node.setPluginData', this.id, null, key, value)
    },
    getPluginDataKeys() {
      return call('node.pluginDataKeys', this.id, null)
    },
    getDevResourcesAsync: later(function ({ includeChildren = false } = {}) {
      return call('devResources.read', this.id, includeChildren)
    }),
    getRangeBoundVariable(start, end, field) {
      // The field travels inside the name of the property: "fontSize" is asked for as
      // "boundVariable:fontSize".
      return call('text.getRange', this.id, `boundVariable:${field}`, start, end)
    },
    setBoundVariable(field, variable) {
      // Without a variable, null is sent, which the host takes as a request to detach.
      call('variable.bind', this.id, field, variable?.id ?? null)
    },
    setExplicitVariableModeForCollection(collection, mode) {
      call('variable.setMode', this.id, collection?.id ?? collection, mode)
    },
    clearExplicitVariableModeForCollection(collection) {
      call('variable.setMode', this.id, collection?.id ?? collection, '')
    },
    appendChild(child) {
      call('node.insertChild', this.id, child, -1)
    },
    insertChild(index, child) {
      // Plugins give the index first, the host's operation takes it last. `appendChild` uses the
      // same operation with -1 as the index.
      call('node.insertChild', this.id, child, index)
    },
    findAll(fits) {
      // The function can't cross to the host, so all descendants are fetched with one call and
      // filtered here. `findAllWithCriteria` sends its criteria along instead and gets only the
      // matches.
      const all = descendants(this, null)
      return fits ? all.filter((node) => fits(node)) : all
    },
    findOne(fits) {
      // Also fetches all descendants first; stopping at the first match only saves calls of
      // `fits`.
      return descendants(this, null).find((node) => fits(node)) ?? null
    },
    findAllWithCriteria(criteria) {
      return descendants(this, criteria)
    },
    findChildren(fits) {
      return fits ? this.children.filter((node) => fits(node)) : this.children
    },
    findChild(fits) {
      return this.children.find((node) => fits(node)) ?? null
    },
  }

  // An accessor instead of a plain value, so that assigning to a method throws a clear error even
  // in code that isn't strict.
  const method = (name, value) => ({
    get: () => value,
    set() {
      readOnly(this, name)
    },
    configurable: true,
    enumerable: true,
  })
  // A member is "value" for a property, "script" for a function from `own`, or else the name of
  // the operation that the method calls with the node's id in front of its arguments.
  const describe = (name, member) => {
    if (member === 'value')
      return {
        get() {
          // Only `name` can come from the search's answer. Everything else, and a name that isn't
          // there, goes through `read`.
          const known = name === 'name' ? names.get(this.id) : undefined
          return known ?? read(this, name)
        },
        set(value) {
          // `node.set` isn't among READS, so a write also drops the names and values fetched
          // ahead.
          call('node.set', this.id, name, value)
        },
        enumerable: true,
        configurable: true,
      }
    if (member === 'script') return method(name, own[name])
    return method(
      name,
      asNamed(name, function (...args) {
        return call(member, this.id, ...args)
      }),
    )
  }
  const prototypes = new Map()
  /** Each type has its own members, so that `'children' in node` answers what it says. */
  const prototypeOf = (type) => {
    // Built once for each type and then shared by all its nodes.
    const made = prototypes.get(type)
    if (made) return made
    // A type that isn't in the list gets the members of "base" and "layer". `id` is left out,
    // because a property defined here would hide the accessor of Node that reads the private
    // field.
    const prototype = Object.create(Node.prototype)
    for (const family of members.types[type] ?? ['base', 'layer'])
      for (const [name, member] of Object.entries(members.families[family]))
        if (name !== 'id') Object.defineProperty(prototype, name, describe(name, member))
    // Text nodes also get the range calls. Several of these can share one operation, with the
    // range's name telling it which property is meant.
    if (members.types[type]?.includes('text'))
      for (const [name, range] of Object.entries(members.rangeCalls))
        Object.defineProperty(
          prototype,
          name,
          method(name, function (...args) {
            return call(range.op, this.id, range.name, ...args)
          }),
        )
    prototypes.set(type, prototype)
    return prototype
  }

  /** One object for each node, so that plugins may compare them. */
  const nodes = new Map()
  // Finds or makes the object of a node. `name` is passed only by searches, and an empty name is
  // stored as well.
  const nodeOf = (id, type, name) => {
    if (name !== undefined) names.set(id, name)
    let node = nodes.get(id)
    if (!node) {
      node = new Node(id)
      nodes.set(id, node)
    }
    // The prototype of the existing object is replaced, so that references the plugin already
    // holds get the members of the new type.
    const prototype = prototypeOf(type)
    // a frame may have become a component meanwhile
    if (Object.getPrototypeOf(node) !== prototype) Object.setPrototypeOf(node, prototype)
    return node
  }
  // `node` makes the object from the id and type that the host sent, and `idOf` goes the other
  // way, giving undefined for values that aren't nodes.
  forms.node = ({ $node, type }) => nodeOf($node, type)
  forms.idOf = (value) => (value instanceof Node ? value.id : undefined)

  // ----- listeners

  /** `changed` hears of the first listener of an event and of the last one's end. */
  const emitter = (changed = () => {}) => {
    // Lists are replaced, never changed in place. An `emit` that is under way therefore goes on
    // with the list it started with when a listener adds or removes another.
    const events = new Map()
    const off = (name, listener) => {
      const list = events.get(name)
      const rest = list?.filter((each) => each.listener !== listener)
      // An unknown event or listener changes nothing and isn't reported to `changed`.
      if (!rest || rest.length === list.length) return
      if (rest.length > 0) return void events.set(name, rest)
      // The entry has to go when its list is empty, since `add` recognises the first listener by
      // the missing list.
      events.delete(name)
      changed(name, false)
    }
    const add = (once) => (name, listener) => {
      if (typeof listener !== 'function') throw new TypeError(`in on: “${name}” needs a function`)
      const list = events.get(name)
      events.set(name, [...(list ?? []), { listener, once }])
      if (!list) changed(name, true)
    }
    /** All of them hear it, whichever fails; the first failure is the event's. */
    const emit = (name, ...args) => {
      const failures = []
      for (const { listener, once } of events.get(name) ?? []) {
        // Removed before it is called, so that it isn't called again if the listener itself causes
        // the same event.
        if (once) off(name, listener)
        try {
          listener(...args)
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw failures[0]
    }
    return { on: add(false), once: add(true), off, emit }
  }

  // The host is told only when an event gets its first listener or loses its last, not for those
  // in between.
  const events = emitter((name, listening) => call('run.listen', name, listening))
  globalThis.__dispatch = (name, json) => events.emit(name, decode(json) ?? undefined)

  // ----- the window

  const messages = emitter()
  // This object isn't frozen, since plugins assign their handler to `onmessage`.
  const ui = {
    onmessage: undefined,
    on: messages.on,
    once: messages.once,
    off: messages.off,
    postMessage: (message) => call('ui.postMessage', message),
    show: () => call('ui.show'),
    hide: () => call('ui.hide'),
    close: () => call('ui.close'),
    resize: (width, height) => call('ui.resize', width, height),
    reposition: (x, y) => call('ui.reposition', x, y),
    getPosition: () => call('ui.getPosition'),
  }
  globalThis.__uiMessage = (json) => {
    const { message, props } = decode(json)
    // The handler in `onmessage` hears a message before the listeners added with `on` and `once`.
    ui.onmessage?.(message, props)
    messages.emit('message', message, props)
  }

  // ----- notices

  const notices = new Map()
  // Functions stay on this side: the host gets the text of the button and answers with an id,
  // under which `action` and `onDequeue` are kept until the notice is gone.
  const notify = (message, { timeout, error, button, onDequeue } = {}) => {
    const id = call('notice.show', String(message), {
      // no number that isn't finite crosses
      timeout: timeout === Number.POSITIVE_INFINITY ? 'Infinity' : timeout,
      error,
      button: button?.text,
    })
    notices.set(id, { action: button?.action, onDequeue })
    return { cancel: () => call('notice.cancel', id) }
  }
  /** Somebody pressed the notice's button; "keep" leaves it up. */
  globalThis.__noticeAction = (id) => (notices.get(id)?.action?.() === false ? 'keep' : '')
  globalThis.__noticeGone = (id, reason) => {
    const notice = notices.get(id)
    // Removed before `onDequeue` runs, so a later press of the button finds no action.
    notices.delete(id)
    notice?.onDequeue?.(reason)
  }

  // ----- what Dev Mode and the Actions menu ask

  let generate
  // Generating may take a while, so the result is sent back with the number of its request. A
  // missing generator or an error is sent too, so the host doesn't wait for an answer that never
  // comes.
  globalThis.__codegen = async (request, json) => {
    try {
      if (!generate) throw new Error('The plugin generates no code')
      call('run.code', request, { result: await generate(decode(json)) })
    } catch (error) {
      call('run.code', request, { error: String(error?.message ?? error) })
    }
  }
  const inputs = emitter()
  globalThis.__parameterInput = (json) => {
    // The request's number is kept from the plugin and bound into the functions of `result`, which
    // may be called later and more than once.
    const { request, ...event } = decode(json)
    const answer = (value) => call('run.suggestions', request, value)
    const result = {
      // A plain string serves as both name and data: "Red" becomes `{ name: 'Red', data: 'Red' }`.
      setSuggestions: (list) =>
        answer({
          suggestions: list.map((each) => (typeof each === 'string' ? { name: each, data: each } : each)),
        }),
      setError: (error) => answer({ error }),
      setLoadingMessage: (loading) => answer({ loading }),
    }
    inputs.emit('input', { ...event, result })
  }

  // ----- styles, variables and their collections

  /** Objects that aren't nodes: each reads and writes by operations of its own. */
  const things = (family, properties, methods) => {
    // `family` is the first part of the operations' names, so "variable" leads to `variable.get`,
    // `variable.set` and `variable.remove`. Objects are kept by id, so that the same variable or
    // style is the same object each time.
    const objects = new Map()
    // Serves listed properties and, through `known`, also names that aren't listed. The host
    // decides which of them can be written and refuses the others.
    const set = (thing, name, value) => call(`${family}.set`, thing.id, String(name), value)
    const prototype = Object.defineProperties(
      Object.create(known(set)),
      Object.fromEntries(
        properties.map((name) => [
          name,
          {
            get() {
              return call(`${family}.get`, this.id, name)
            },
            set(value) {
              set(this, name, value)
            },
            enumerable: true,
          },
        ]),
      ),
    )
    const calls = {
      ...methods,
      remove() {
        call(`${family}.remove`, this.id)
      },
    }
    // Defined with a value only, so methods can't be overwritten and don't show up when the
    // properties are listed.
    for (const [name, value] of Object.entries(calls)) Object.defineProperty(prototype, name, { value })
    // Takes anything with an id, so the host's answers `{ id }` can be passed directly. Nothing in
    // gives null out.
    return (thing) => {
      if (!thing) return null
      const { id } = thing
      if (!objects.has(id)) objects.set(id, Object.create(prototype, { id: { value: id, enumerable: true } }))
      return objects.get(id)
    }
  }
  const styleOf = things('style', members.styleProperties, {})
  const variableOf = things('variable', members.variableProperties, {
    setValueForMode(mode, value) {
      // A value with an id is taken for a variable and sent as an alias. Colours, numbers, strings
      // and booleans have none and pass unchanged.
      call('variable.setValue', this.id, mode, value?.id ? aliasOf(value) : value)
    },
  })
  const collectionOf = things('collection', members.collectionProperties, {
    addMode(name) {
      // The first argument is the action that `editCollectionModes` distinguishes. Only adding has
      // a result, the id of the new mode.
      return call('collection.mode', 'add', this.id, name)
    },
    renameMode(mode, name) {
      call('collection.mode', 'rename', this.id, mode, name)
    },
    removeMode(mode) {
      call('collection.mode', 'remove', this.id, mode)
    },
  })
  const aliasOf = ({ id }) => ({ type: 'VARIABLE_ALIAS', id })
  /** Fails where there is none. */
  const existing = (family, of) => (id) => {
    // Reads the name just to learn whether the id exists. The host refuses an unknown one, which
    // becomes null here, and no object is made for it.
    try {
      call(`${family}.get`, id, 'name')
      return of({ id })
    } catch {
      return null
    }
  }
  const variables = Object.freeze({
    createVariable: (name, collection, type) =>
      variableOf(call('variable.create', name, collection?.id ?? collection, type)),
    createVariableCollection: (name) => collectionOf(call('collection.create', name)),
    createVariableAlias: aliasOf,
    getVariableByIdAsync: later(existing('variable', variableOf)),
    getVariableCollectionByIdAsync: later(existing('collection', collectionOf)),
    getLocalVariablesAsync: later((type) => call('variable.local', type).map(variableOf)),
    getLocalVariableCollectionsAsync: later(() => call('collection.local').map(collectionOf)),
    // Returns a copy and calls no host: the paint takes effect only when the plugin assigns it to
    // a node. Without a variable the field is set to undefined.
    setBoundVariableForPaint: (paint, field, variable) => ({
      ...paint,
      boundVariables: { ...paint.boundVariables, [field]: variable ? aliasOf(variable) : undefined },
    }),
  })
  const styles = { getStyleByIdAsync: later(existing('style', styleOf)) }
  // "PAINT" becomes "Paint" and gives `createPaintStyle` and `getLocalPaintStylesAsync`; the other
  // types follow the same pattern.
  for (const type of ['PAINT', 'TEXT', 'EFFECT', 'GRID']) {
    const name = type[0] + type.slice(1).toLowerCase()
    styles[`create${name}Style`] = () => styleOf(call('style.create', type))
    styles[`getLocal${name}StylesAsync`] = later(() => call('style.local', type).map(styleOf))
  }

  // ----- motion

  const animationStyleOf = things('motion.style', members.animationStyleProperties, {
    addAnimationEntryAsync: later(function (definition, props) {
      return call('motion.style.addEntry', this.id, definition, props)
    }),
    removeAnimationEntry(entry) {
      call('motion.style.removeEntry', this.id, entry)
    },
  })
  // The position is a getter, so each read asks the host anew instead of returning the value from
  // when the object was made.
  const motion = Object.freeze({
    vuzirAnimationStyles: () => call('motion.styles'),
    get playheadPosition() {
      return call('motion.playhead')
    },
  })

  // ----- pictures, requests and the view

  const imageOf = (hash) =>
    Object.freeze({
      hash,
      getBytesAsync: later(() => call('image.bytes', hash)),
      getSizeAsync: later(() => call('image.size', hash)),
    })

  // Decodes UTF-8 by way of percent signs: the bytes C3 A9 become "%C3%A9" and then "é". Bytes
  // that aren't valid UTF-8 make `decodeURIComponent` throw, which rejects the promise of `text`
  // or `json`.
  const text = (bytes) =>
    decodeURIComponent(Array.from(bytes, (byte) => `%${byte.toString(16).padStart(2, '0')}`).join(''))
  globalThis.fetch = later(async (url, init) => {
    const { body, ...answer } = await call('fetch', String(url), init)
    // The bytes may be a part of a larger buffer, so `arrayBuffer` cuts out just theirs, as a new
    // copy on each call. The body can be read several times and in several forms.
    return {
      ...answer,
      ok: answer.status >= 200 && answer.status < 300,
      arrayBuffer: later(() => body.buffer.slice(body.byteOffset, body.byteOffset + body.byteLength)),
      text: later(() => text(body)),
      json: later(() => JSON.parse(text(body))),
    }
  })

  const viewport = {
    scrollAndZoomIntoView: (nodes) => call('page.showNodes', nodes),
    get bounds() {
      return call('page.viewport').bounds
    },
  }
  // Both are read from one operation and written by name. Freezing the viewport later doesn't stop
  // these setters, because they keep nothing in the object itself.
  for (const name of ['center', 'zoom'])
    Object.defineProperty(viewport, name, {
      get: () => call('page.viewport')[name],
      set: (value) => call('page.setViewport', name, value),
      enumerable: true,
    })

  // what happened between two entries may have renamed anything
  for (const entry of ['__settle', '__timer', '__dispatch', '__uiMessage', '__codegen', '__parameterInput']) {
    // The entries must all exist by now. `__settle` and `__timer` aren't defined in this script,
    // so they have to be on the global object before it runs.
    const run = globalThis[entry]
    globalThis[entry] = (...args) => {
      forget()
      // The result is passed on, since `__codegen` returns a promise that would otherwise be lost.
      return run(...args)
    }
  }

  // ----- vuzir

  const storage = (op) => later((...args) => call(`storage.${op}`, ...args))
  // A copy of the flag on this side, so that reading it needs no call. Only `true` itself switches
  // it on, not other truthy values.
  let skipping = false
  const vuzir = {
    mixed: forms.mixed,
    ui,
    notify,
    on: events.on,
    once: events.once,
    off: events.off,
    clientStorage: Object.freeze({
      getAsync: storage('get'),
      setAsync: storage('set'),
      deleteAsync: storage('delete'),
      keysAsync: storage('keys'),
    }),
    codegen: Object.freeze({
      // The event's name is ignored and there is one generator at a time: a second call replaces
      // the first.
      on(_name, listener) {
        generate = listener
      },
    }),
    parameters: Object.freeze({ on: inputs.on }),
    get root() {
      // The document node has a fixed id, so no call is needed to find it.
      return forms.node({ $node: '0:0', type: 'DOCUMENT' })
    },
    get currentPage() {
      return call('page.current')
    },
    set currentPage(_page) {
      throw new Error("Cannot assign to read only property 'currentPage': call setCurrentPageAsync")
    },
    viewport: Object.freeze(viewport),
    variables,
    motion,
    createCustomAnimationStyle: () => animationStyleOf(call('motion.createStyle')),
    getLocalCustomAnimationStylesAsync: later(() => call('motion.localStyles').map(animationStyleOf)),
    ...styles,
    createImage: (bytes) => imageOf(call('image.create', bytes).hash),
    // Makes the object without asking the host, so nothing here tells whether a picture with this
    // hash exists.
    getImageByHash: (hash) => imageOf(hash),
    get skipInvisibleInstanceChildren() {
      return skipping
    },
    set skipInvisibleInstanceChildren(value) {
      skipping = value === true
      call('run.flag', 'skipInvisibleInstanceChildren', skipping)
    },
  }
  // The listed creators and calls are added before the object is frozen below, since nothing can
  // be added afterwards. Names ending in "Async" return promises here too.
  for (const [name, type] of Object.entries(members.creates)) vuzir[name] = () => call('create.node', type)
  for (const [name, op] of Object.entries(members.calls))
    vuzir[name] = asNamed(name, (...args) => call(op, ...args))
  // Neither the global name nor the members of the object can be replaced by plugin code. Freezing
  // isn't deep, so `ui` stays open for `onmessage`.
  Object.defineProperty(globalThis, 'vuzir', { value: Object.freeze(vuzir), enumerable: true })
})()
