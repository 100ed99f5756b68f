/**
 * A program in the small stack language that PDF files use for functions, for example to convert colours. It lists
 * numbers, names of operators and nested procedures.
 */
export type Procedure = (number | string | Procedure)[]

const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?$/

/**
 * Maximum number of values on the stack; more are dropped. Repeating "dup copy" would otherwise double the stack
 * endlessly.
 */
const MAX_STACK = 100
const MAX_DEPTH = 32

export function parsePostScript(text: string): Procedure {
  const program: Procedure = []
  const open = [program]
  const tokens = text.match(/[{}]|[^\s\0{}]+/g) ?? []
  for (const token of tokens[0] === '{' ? tokens.slice(1) : tokens) {
    const procedure = open[open.length - 1]
    if (token === '{') {
      const inner: Procedure = []
      procedure.push(inner)
      open.push(inner)
    } else if (token === '}') {
      open.pop()
      if (open.length === 0) break
    } else procedure.push(NUMBER.test(token) ? Number(token) : token)
  }
  return program
}

const booleanToNumber = (value: boolean) => (value ? 1 : 0)

const UNARY_OPERATORS: Record<string, (a: number) => number> = {
  neg: (a) => -a,
  abs: Math.abs,
  ceiling: Math.ceil,
  floor: Math.floor,
  round: Math.round,
  truncate: Math.trunc,
  sqrt: (a) => Math.sqrt(Math.max(0, a)),
  sin: (a) => Math.sin((a * Math.PI) / 180),
  cos: (a) => Math.cos((a * Math.PI) / 180),
  ln: Math.log,
  log: Math.log10,
  cvi: Math.trunc,
  cvr: (a) => a,
  not: (a) => booleanToNumber(a === 0),
}

const BINARY_OPERATORS: Record<string, (a: number, b: number) => number> = {
  add: (a, b) => a + b,
  sub: (a, b) => a - b,
  mul: (a, b) => a * b,
  div: (a, b) => (b === 0 ? 0 : a / b),
  idiv: (a, b) => (b === 0 ? 0 : Math.trunc(a / b)),
  mod: (a, b) => (b === 0 ? 0 : a % b),
  exp: (a, b) => a ** b,
  eq: (a, b) => booleanToNumber(a === b),
  ne: (a, b) => booleanToNumber(a !== b),
  gt: (a, b) => booleanToNumber(a > b),
  ge: (a, b) => booleanToNumber(a >= b),
  lt: (a, b) => booleanToNumber(a < b),
  le: (a, b) => booleanToNumber(a <= b),
  and: (a, b) => booleanToNumber(a !== 0 && b !== 0),
  or: (a, b) => booleanToNumber(a !== 0 || b !== 0),
}

/** Runs a program. It takes its input from `stack` and leaves its result there. Unknown operators are skipped. */
export function runPostScript(procedure: Procedure, stack: number[], depth = 0): void {
  if (depth > MAX_DEPTH) return
  const pop = () => stack.pop() ?? 0
  const push = (...values: number[]) => {
    for (const value of values) if (stack.length < MAX_STACK) stack.push(Number.isFinite(value) ? value : 0)
  }
  /** Returns the top `count` values of the stack, or all of them if there are fewer. */
  const top = (count: number) =>
    stack.slice(stack.length - Math.min(Math.max(0, Math.trunc(count)), stack.length))

  for (let i = 0; i < procedure.length; i++) {
    const item = procedure[i]
    if (typeof item === 'number') push(item)
    else if (typeof item !== 'string') {
      const [second, third] = [procedure[i + 1], procedure[i + 2]]
      if (second === 'if') {
        i++
        if (pop() !== 0) runPostScript(item, stack, depth + 1)
      } else if (Array.isArray(second) && third === 'ifelse') {
        i += 2
        runPostScript(pop() !== 0 ? item : second, stack, depth + 1)
      }
    } else if (Object.hasOwn(UNARY_OPERATORS, item)) push(UNARY_OPERATORS[item](pop()))
    else if (Object.hasOwn(BINARY_OPERATORS, item)) {
      const b = pop()
      push(BINARY_OPERATORS[item](pop(), b))
    } else if (item === 'true' || item === 'false') push(booleanToNumber(item === 'true'))
    else if (item === 'pop') pop()
    else if (item === 'dup') push(...top(1))
    else if (item === 'exch') {
      const b = pop()
      push(b, pop())
    } else if (item === 'copy') push(...top(pop()))
    else if (item === 'index') {
      const below = Math.trunc(pop())
      push(stack[stack.length - 1 - below] ?? 0)
    } else if (item === 'roll') {
      const turn = Math.trunc(pop())
      const count = Math.trunc(pop())
      if (count <= 0 || count > stack.length) continue
      const turned = stack.splice(stack.length - count)
      const cut = ((-turn % count) + count) % count
      push(...turned.slice(cut), ...turned.slice(0, cut))
    }
  }
}
