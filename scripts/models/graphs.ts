/** Small graphs in the place of models that can't be had everywhere: the same inputs, the same outputs, honest work. */
import { floats, graph, node, tensor } from './onnx.ts'

/** For LaMa: a hole takes on the colours around it, from coarse to fine. */
export function fillingGraph(): Buffer {
  const nodes = [node('Sub', ['one', 'mask'], ['w0']), node('Mul', ['image', 'w0'], ['c0'])]
  for (let i = 1; i < 10; i++)
    for (const k of 'cw')
      nodes.push(
        node('AveragePool', [`${k}${i - 1}`], [`${k}${i}`], { kernel_shape: [2, 2], strides: [2, 2] }),
      )
  nodes.push(node('Max', ['w9', 'least'], ['known']), node('Div', ['c9', 'known'], ['f9']))
  for (let i = 8; i >= 0; i--)
    nodes.push(
      node('Resize', [`f${i + 1}`, '', 'twice'], [`u${i}`], { mode: 'linear' }),
      node('Sub', ['one', `w${i}`], [`h${i}`]),
      node('Mul', [`u${i}`, `h${i}`], [`g${i}`]),
      node('Add', [`c${i}`, `g${i}`], [i ? `f${i}` : 'output']),
    )
  return graph(
    [
      ['image', [1, 3, 512, 512]],
      ['mask', [1, 1, 512, 512]],
    ],
    [['output', [1, 3, 512, 512]]],
    nodes,
    [floats('one', 1), floats('least', 1e-6), floats('twice', 1, 1, 2, 2)],
  )
}

const wholeNumbers = (name: string, ...values: number[]) =>
  tensor(name, [values.length], BigInt64Array.from(values, BigInt))

/** For the picture side of visual search: 13 × 13 colours less their mean. Pictures are alike when their colours lie alike. */
export function picturesGraph(): Buffer {
  return graph(
    [['pixel_values', ['n', 3, 224, 224]]],
    [['image_embeds', ['n', 512]]],
    [
      node('AveragePool', ['pixel_values'], ['p'], { kernel_shape: [17, 17], strides: [17, 17] }),
      node('ReduceMean', ['p'], ['m'], { axes: [2, 3] }),
      node('Sub', ['p', 'm'], ['q']),
      node('Flatten', ['q'], ['v']),
      node('Pad', ['v', 'pads'], ['image_embeds']),
    ],
    [wholeNumbers('pads', 0, 0, 0, 5)],
  )
}

/** Each token a direction of its own, so that texts are alike when they share words: 512 wide beside pictures, 384 for sentences. */
export function wordsGraph(width: 384 | 512): Buffer {
  const waves = Float32Array.from({ length: width }, (_, j) => 0.37 + ((j * 0.618034) % 1) * 3)
  const start = [
    node('Cast', ['input_ids'], ['x'], { to: 1 }),
    node('Unsqueeze', ['x', 'last'], ['y']),
    node('Mul', ['y', 'waves'], ['z']),
  ]
  const values = [wholeNumbers('last', -1), tensor('waves', [width], waves)]
  const ids = (name: string): [string, string[], number] => [name, ['n', 't'], 7]
  if (width === 384)
    return graph(
      ['input_ids', 'attention_mask', 'token_type_ids'].map(ids),
      [['last_hidden_state', ['n', 't', 384]]],
      [...start, node('Sin', ['z'], ['last_hidden_state'])],
      values,
    )
  return graph(
    [ids('input_ids')],
    [['text_embeds', ['n', 512]]],
    [
      ...start,
      node('Sin', ['z'], ['s']),
      node('ReduceMean', ['s'], ['text_embeds'], { axes: [1], keepdims: 0 }),
    ],
    values,
  )
}
