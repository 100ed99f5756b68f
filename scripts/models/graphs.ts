/** Small graphs in the place of models that can't be had everywhere: the same inputs, the same outputs, honest work. */
import { floats, graph, node } from './onnx.ts'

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
