/*
 * Runs the bridge, the interface script and a small plugin snippet in a `PageVm`, then compares
 * the complete, ordered list of host calls with an expected one. `plugin` builds the machine
 * around a fake host that records a call before answering it. Console output reaches the same
 * list, so values seen inside the machine are checked there too.
 */
import { afterEach, expect, test } from 'vitest'
import bridge from '../../../machine/bridge.js?raw'
import { decodeValue, encodeValue, MIXED, NodeHandle } from '../../../machine/codec.ts'
import { PageVm } from '../../../machine/page-vm.ts'
import { interfaceScript } from './script.ts'

/**
 * Arguments typed as `never` let a handler declare whatever parameter types it needs.
 */
type Ops = Partial<Record<string, (...args: never[]) => unknown>>
let vm: PageVm | undefined
afterEach(() => vm?.dispose())

/**
 * Creates a virtual machine with the plugin interface and the given host operations. `asked` lists all calls to the
 * host.
 */
async function plugin(ops: Ops) {
  const asked: unknown[][] = []
  const host = (op: string, json: string) => {
    const args = decodeValue(json) as never[]
    asked.push([op, ...args])
    // An operation without a handler answers null, so a test only defines the operations whose
    // result matters to it.
    return encodeValue({ ok: ops[op]?.(...args) ?? null })
  }
  vm = await PageVm.create({ host, sliceTimeoutMs: 5000 })
  await vm.evaluate(bridge, 'bridge.js')
  await vm.evaluate(interfaceScript, 'interface.js')
  return { vm, asked }
}
const rectangle = new NodeHandle('1:2', 'RECTANGLE')

test('nodes are objects with the members of their type', async () => {
  const { vm, asked } = await plugin({
    'create.node': () => rectangle,
    'node.get': (_id: string, name: string) =>
      name === 'cornerRadius' ? MIXED : [new NodeHandle('1:3', 'TEXT')],
    'node.find': () => new NodeHandle('1:2', 'FRAME'),
  })
  // `node.find` answers with the id of the rectangle but the type FRAME. The script has to return
  // the object it already made for `1:2`, now with the members of a frame, so `'children' in node`
  // changes from false to true.
  await vm.evaluate(
    `const node = vuzir.createRectangle()
    node.x = 5
    const seen = ['children' in node, 'fills' in node, node.cornerRadius === vuzir.mixed]
    vuzir.getNodeByIdAsync('1:2').then((frame) => {
      frame.appendChild(frame.children[0])
      frame.children[0].setRangeFontSize(0, 2, 12)
      console.log(...seen, frame === node, 'children' in node, typeof __bridge)
    })`,
    'code.js',
  )
  // Expected twice, because `frame.children` is read twice and each read asks the host again.
  const child = ['node.get', '1:2', 'children']
  expect(asked).toEqual([
    ['create.node', 'RECTANGLE'],
    ['node.set', '1:2', 'x', 5],
    ['node.get', '1:2', 'cornerRadius'],
    ['node.find', '1:2'],
    child,
    ['node.insertChild', '1:2', '1:3', -1],
    child,
    ['text.setRange', '1:3', 'fontSize', 0, 2, 12],
    ['console', 'log', [false, true, true, true, true, 'undefined']],
  ])
})

test('events reach their listeners', async () => {
  const { vm, asked } = await plugin({ 'notice.show': () => 1 })
  await vm.evaluate(
    `vuzir.once('run', () => { throw new Error('first') })
    vuzir.on('run', ({ command }) => console.log(command))
    vuzir.ui.onmessage = (message) => vuzir.ui.postMessage([message])
    vuzir.codegen.on('generate', async ({ node, language }) => [{ title: node.id, code: '', language }])
    vuzir.parameters.on('input', ({ query, result }) => result.setSuggestions([query]))
    vuzir.notify('Hello', { timeout: Infinity, button: { text: 'Go', action: () => false } })`,
    'code.js',
  )
  // The first listener throws, yet the second one still logs `go`; the error surfaces only as the
  // rejection of the dispatch.
  await expect(vm.call('__dispatch', 'run', '{"command":"go"}')).rejects.toThrow('first')
  await vm.call('__uiMessage', encodeValue({ message: { $node: 'plain' }, props: { origin: 'null' } }))
  await vm.call('__codegen', 7, encodeValue({ node: rectangle, language: 'css' }))
  await vm.call('__parameterInput', encodeValue({ request: 8, key: 'k', query: 'q', parameters: {} }))
  // 1 is the id that `notice.show` returned, and the action's result false becomes `keep`.
  expect(await vm.call('__noticeAction', 1)).toBe('keep')
  // Two listeners for `run` lead to a single `run.listen`. Infinity travels as text, since JSON
  // has no such number.
  expect(asked).toEqual([
    ['run.listen', 'run', true],
    ['notice.show', 'Hello', { timeout: 'Infinity', button: 'Go' }],
    ['console', 'log', ['go']],
    ['ui.postMessage', [{ $node: 'plain' }]],
    ['run.code', 7, { result: [{ title: '1:2', code: '', language: 'css' }] }],
    ['run.suggestions', 8, { suggestions: [{ name: 'q', data: 'q' }] }],
  ])
})
