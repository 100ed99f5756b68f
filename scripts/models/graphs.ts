/**
 * Small ONNX graphs that replace large AI models in tests. They have the same inputs and outputs as the real models,
 * and give plausible results.
 */
import { encodeFloats, encodeModel, encodeNode, encodeTensor } from './onnx.ts'

/**
 * Returns a replacement for LaMa, which fills holes in images: the hole gets the surrounding colours, from coarse to
 * fine.
 */
export function createFakeInpaintingModel(): Buffer {
  const nodes = [encodeNode('Sub', ['one', 'mask'], ['w0']), encodeNode('Mul', ['image', 'w0'], ['c0'])]
  for (let i = 1; i < 10; i++)
    for (const k of 'cw')
      nodes.push(
        encodeNode('AveragePool', [`${k}${i - 1}`], [`${k}${i}`], { kernel_shape: [2, 2], strides: [2, 2] }),
      )
  nodes.push(encodeNode('Max', ['w9', 'least'], ['known']), encodeNode('Div', ['c9', 'known'], ['f9']))
  for (let i = 8; i >= 0; i--)
    nodes.push(
      encodeNode('Resize', [`f${i + 1}`, '', 'twice'], [`u${i}`], { mode: 'linear' }),
      encodeNode('Sub', ['one', `w${i}`], [`h${i}`]),
      encodeNode('Mul', [`u${i}`, `h${i}`], [`g${i}`]),
      encodeNode('Add', [`c${i}`, `g${i}`], [i ? `f${i}` : 'output']),
    )
  return encodeModel(
    [
      ['image', [1, 3, 512, 512]],
      ['mask', [1, 1, 512, 512]],
    ],
    [['output', [1, 3, 512, 512]]],
    nodes,
    [encodeFloats('one', 1), encodeFloats('least', 1e-6), encodeFloats('twice', 1, 1, 2, 2)],
  )
}

const int64Tensor = (name: string, ...values: number[]) =>
  encodeTensor(name, [values.length], BigInt64Array.from(values, BigInt))

/**
 * Returns a replacement for the image model of visual search. Its vector contains 13 × 13 colours minus their mean, so
 * images with similar colours in similar places match.
 */
export function createFakeImageEmbeddingModel(): Buffer {
  return encodeModel(
    [['pixel_values', ['n', 3, 224, 224]]],
    [['image_embeds', ['n', 512]]],
    [
      encodeNode('AveragePool', ['pixel_values'], ['p'], { kernel_shape: [17, 17], strides: [17, 17] }),
      encodeNode('ReduceMean', ['p'], ['m'], { axes: [2, 3] }),
      encodeNode('Sub', ['p', 'm'], ['q']),
      encodeNode('Flatten', ['q'], ['v']),
      encodeNode('Pad', ['v', 'pads'], ['image_embeds']),
    ],
    [int64Tensor('pads', 0, 0, 0, 5)],
  )
}

/**
 * Returns a replacement for a text model. Each token gets its own direction, so texts with common words match.
 * `vectorLength` is the length of the vectors: 512 to compare texts with images, 384 to compare sentences.
 */
export function createFakeTextEmbeddingModel(vectorLength: 384 | 512): Buffer {
  const waves = Float32Array.from({ length: vectorLength }, (_, j) => 0.37 + ((j * 0.618034) % 1) * 3)
  const start = [
    encodeNode('Cast', ['input_ids'], ['x'], { to: 1 }),
    encodeNode('Unsqueeze', ['x', 'last'], ['y']),
    encodeNode('Mul', ['y', 'waves'], ['z']),
  ]
  const values = [int64Tensor('last', -1), encodeTensor('waves', [vectorLength], waves)]
  const ids = (name: string): [string, string[], number] => [name, ['n', 't'], 7]
  if (vectorLength === 384)
    return encodeModel(
      ['input_ids', 'attention_mask', 'token_type_ids'].map(ids),
      [['last_hidden_state', ['n', 't', 384]]],
      [...start, encodeNode('Sin', ['z'], ['last_hidden_state'])],
      values,
    )
  return encodeModel(
    [ids('input_ids')],
    [['text_embeds', ['n', 512]]],
    [
      ...start,
      encodeNode('Sin', ['z'], ['s']),
      encodeNode('ReduceMean', ['s'], ['text_embeds'], { axes: [1], keepdims: 0 }),
    ],
    values,
  )
}
