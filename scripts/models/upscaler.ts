/**
 * Converts the image upscaler that ships with the application from its npm package to ONNX:
 *
 * `npm pack @upscalerjs/esrgan-thick@1.0.0`, unpack it, `npx tsx scripts/models/upscaler.ts package/models/x4`
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { encodeHalfFloat } from '../../src/shared/half-precision.ts'
import { encodeModel, encodeNode, encodeTensor } from './onnx.ts'

interface Layer {
  name: string
  class_name: string
  inbound_nodes: [string][][]
}
interface Model {
  modelTopology: { model_config: { config: { layers: Layer[]; output_layers: [[string]] } } }
  weightsManifest: [{ paths: string[]; weights: { name: string; shape: number[] }[] }]
}

/**
 * The order of the steps below matters: the weights must be read before the layers are encoded,
 * and encoding the layers fills the list of tensors that the last line writes. A layer of an
 * unknown kind throws before the output file is touched.
 */
const [folder, to = 'src/renderer/editor/image-tools/upscaler/x4.onnx'] = process.argv.slice(2)
if (!folder) throw new Error('the folder that holds model.json')
const { modelTopology, weightsManifest }: Model = JSON.parse(readFileSync(`${folder}/model.json`, 'utf8'))
const [{ paths, weights }] = weightsManifest
/**
 * The offsets of the weights run on across file borders, so the files are joined in the order of
 * the manifest before any weight is cut out.
 */
const bytes = Buffer.concat(paths.map((path) => readFileSync(`${folder}/${path}`)))
const stored = new Map<string, { shape: number[]; data: Float32Array }>()
let at = 0
for (const { name, shape } of weights) {
  // Four bytes per 32-bit float. An empty shape, a single number, reduces to 1 and so takes 4
  // bytes.
  const end = at + 4 * shape.reduce((a, b) => a * b, 1)
  // The copy gives each weight a buffer of its own. The subarray's own buffer would be the whole
  // file, and its offset might not be a multiple of 4, which Float32Array requires.
  stored.set(name, { shape, data: new Float32Array(Uint8Array.from(bytes.subarray(at, end)).buffer) })
  at = end
}

const tensors = [encodeTensor('beta', [], new Float32Array([0.2]))]

function encodeConvolution(layerName: string, inputs: string[]): Buffer[] {
  const kernel = stored.get(`${layerName}/kernel`)!
  const { data } = kernel
  const [h, w, i, o] = kernel.shape as [number, number, number, number]
  // Reorder the kernel's dimensions from height, width, input, output to output, input, height, width.
  const turned = new Uint16Array(data.length)
  data.forEach((value, k) => {
    // The output channel varies fastest in the source, then the input channel, then the position.
    // With h = w = 3, i = 2, o = 4 and k = 13, the output is 1, the input 1 and the position 1, so
    // the value moves to (1 * 2 + 1) * 9 + 1 = 28.
    const place = ((k % o) * i + (Math.floor(k / o) % i)) * h * w + Math.floor(k / o / i)
    turned[place] = encodeHalfFloat(value)
  })
  tensors.push(
    encodeTensor(`${layerName}.half`, [o, i, h, w], turned),
    encodeTensor(`${layerName}.bias`, [o], stored.get(`${layerName}/bias`)!.data),
  )
  // Kernels are stored as half floats, in half the space, and cast back to 32-bit floats (type 1
  // in ONNX) when the model runs. For odd kernels the padding keeps width and height: 3 gives 1 on
  // each side.
  return [
    encodeNode('Cast', [`${layerName}.half`], [`${layerName}.kernel`], { to: 1 }),
    encodeNode('Conv', [...inputs, `${layerName}.kernel`, `${layerName}.bias`], [layerName], {
      kernel_shape: [h, w],
      pads: [h >> 1, w >> 1, h >> 1, w >> 1],
    }),
  ]
}

/**
 * Each node's output carries the name of its layer, which is how later layers refer to it. An
 * input layer has no inbound nodes, hence the empty default.
 */
function encodeLayerNodes({ name, class_name: kind, inbound_nodes: [from = []] }: Layer): Buffer[] {
  const inputs = from.map(([input]) => input)
  switch (kind) {
    case 'InputLayer':
      return [encodeNode('Identity', ['input'], [name])]
    case 'Activation':
      return [encodeNode('Relu', inputs, [name])]
    case 'Concatenate':
      return [encodeNode('Concat', inputs, [name], { axis: 1 })]
    case 'Add':
      return [encodeNode('Sum', inputs, [name])]
    case 'MultiplyBeta':
      return [encodeNode('Mul', [...inputs, 'beta'], [name])]
    case 'PixelShuffle4x':
      return [encodeNode('DepthToSpace', inputs, [name], { blocksize: 4, mode: 'DCR' })]
    case 'Conv2D':
      return encodeConvolution(name, inputs)
    default:
      throw new Error(`a layer of the kind ${kind}`)
  }
}

const { layers, output_layers } = modelTopology.model_config.config
const nodes = layers.flatMap(encodeLayerNodes)
nodes.push(encodeNode('Identity', [output_layers[0][0]], ['output']))
writeFileSync(to, encodeModel([['input', [1, 3, 'h', 'w']]], [['output', [1, 3, 'H', 'W']]], nodes, tensors))
