// Runs inside a machine, before any other script: the one who speaks to the host. Knows nothing but the language.
;(() => {
  'use strict'
  const hostCall = globalThis.__hostCall
  const { parse, stringify } = JSON
  const TAG = /^\$+(u8|mixed|node)$/
  const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
  const CODES = new Uint8Array(128)
  for (let i = 0; i < 64; i++) CODES[LETTERS.charCodeAt(i)] = i

  /** What a script's interface makes of nodes and of the mixed value; it may replace them. */
  const forms = {
    mixed: Symbol('vuzir.mixed'),
    /** A node object from the host's handle. */
    node: (handle) => handle,
    /** The id of a node object; anything else has none. */
    idOf: (_value) => undefined,
  }

  const toBase64 = (bytes) => {
    const pieces = []
    let text = ''
    for (let i = 0; i < bytes.length; i += 3) {
      const three = (bytes[i] << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0)
      text += LETTERS[three >> 18] + LETTERS[(three >> 12) & 63]
      text += i + 1 < bytes.length ? LETTERS[(three >> 6) & 63] : '='
      text += i + 2 < bytes.length ? LETTERS[three & 63] : '='
      if (text.length > 8192) {
        pieces.push(text)
        text = ''
      }
    }
    return pieces.join('') + text
  }
  const fromBase64 = (text) => {
    const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
    const bytes = new Uint8Array((text.length / 4) * 3 - padding)
    for (let i = 0, at = 0; i < text.length; i += 4) {
      const four =
        (CODES[text.charCodeAt(i)] << 18) |
        (CODES[text.charCodeAt(i + 1)] << 12) |
        (CODES[text.charCodeAt(i + 2)] << 6) |
        CODES[text.charCodeAt(i + 3)]
      // what lies past the end of the list is dropped by it
      bytes[at++] = four >> 16
      bytes[at++] = four >> 8
      bytes[at++] = four
    }
    return bytes
  }

  const renamed = (value, rename) =>
    Object.keys(value).some((key) => TAG.test(key))
      ? Object.fromEntries(
          Object.entries(value).map(([key, each]) => [TAG.test(key) ? rename(key) : key, each]),
        )
      : value

  const encode = (value) =>
    stringify(value ?? null, function (key, each) {
      if (each === forms.mixed) return { $mixed: 1 }
      // the value itself: what a toJSON of its own made of it is no node any more
      const id = forms.idOf(this[key])
      if (id !== undefined) return { $node: id }
      if (typeof each !== 'object' || each === null) return each
      if (Array.isArray(each)) return each
      if (each instanceof Uint8Array) return { $u8: toBase64(each) }
      if (each instanceof ArrayBuffer) return { $u8: toBase64(new Uint8Array(each)) }
      return renamed(each, (name) => `$${name}`)
    }) ?? 'null'

  const revive = (_key, each) => {
    if (typeof each !== 'object' || each === null || Array.isArray(each)) return each
    if (typeof each.$u8 === 'string') return fromBase64(each.$u8)
    if (each.$mixed === 1) return forms.mixed
    if (typeof each.$node === 'string') return forms.node(each)
    return renamed(each, (name) => (name.startsWith('$$') ? name.slice(1) : name))
  }
  // most answers hold nothing to revive, and walking them costs more than reading them
  const decode = (json) => (json.includes('"$') ? parse(json, revive) : parse(json))

  const failure = ({ err, name }) => {
    const error = new Error(err)
    if (name) error.name = name
    return error
  }

  const isPlain = (value) => typeof value === 'string' || typeof value === 'number'

  const waiting = new Map()
  const call = (op, ...args) => {
    // reading a property of a node is the most frequent call by far
    const answer = decode(hostCall(op, args.every(isPlain) ? stringify(args) : encode(args)))
    if ('err' in answer) throw failure(answer)
    if (!('async' in answer)) return answer.ok
    return new Promise((resolve, reject) => waiting.set(answer.async, { resolve, reject }))
  }
  globalThis.__settle = (id, json) => {
    const promise = waiting.get(id)
    waiting.delete(id)
    const answer = decode(json)
    if ('err' in answer) promise?.reject(failure(answer))
    else promise?.resolve(answer.ok)
  }

  const timers = new Map()
  const start =
    (repeat) =>
    (run, ms, ...args) => {
      if (typeof run !== 'function') throw new TypeError('A timer needs a function')
      const id = call('timer.set', Number(ms) || 0, repeat)
      timers.set(id, { run, args, repeat })
      return id
    }
  const clear = (id) => {
    if (timers.delete(id)) call('timer.clear', id)
  }
  globalThis.__timer = (id) => {
    const timer = timers.get(id)
    if (!timer) return
    if (!timer.repeat) timers.delete(id)
    return timer.run(...timer.args)
  }
  globalThis.setTimeout = start(false)
  globalThis.setInterval = start(true)
  globalThis.clearTimeout = clear
  globalThis.clearInterval = clear

  const line =
    (level) =>
    (...args) => {
      call('console', level, args.map(printable))
    }
  const printable = (value) => {
    if (value instanceof Error) return `${value.name}: ${value.message}`
    if (typeof value === 'function' || typeof value === 'symbol' || typeof value === 'bigint')
      return String(value)
    try {
      encode(value)
      return value
    } catch {
      // it holds itself, or something that can't cross
      return String(value)
    }
  }
  globalThis.console = Object.fromEntries(
    ['log', 'info', 'warn', 'error', 'debug'].map((level) => [level, line(level)]),
  )

  Object.defineProperty(globalThis, '__bridge', {
    value: { call, decode, encode, forms },
    configurable: true,
  })
  delete globalThis.__hostCall
})()
