/**
 * Converts images and texts to vectors. The more similar the content, the more similar the direction of the vectors.
 */
import { resizeImage } from '../editor/image-tools/pixels/resize.ts'
import type { FloatTensor, Tensor } from './onnx.ts'
import { createTokenizer, type Tokenizer, type TokenizerFile } from './tokenizer.ts'

/** The model that converts images and short texts to vectors. The vectors of both can be compared with each other. */
export const IMAGE_TEXT_MODEL = 'clip-vit-b32'
/** The model that converts whole sentences to vectors. They can't be compared with the vectors of images. */
export const SENTENCE_MODEL = 'minilm-l6'

export interface Picture {
  width: number
  height: number
  /** Four bytes per pixel: red, green, blue and alpha. */
  pixels: Uint8Array | Uint8ClampedArray
}

export type EmbedRequest =
  | { op: 'image'; image: Picture }
  /** Converts a text to a vector that can be compared with those of images. */
  | { op: 'clipText'; text: string }
  | { op: 'text'; text: string }

export interface ModelHost {
  /** Reads one of a model's JSON files. */
  settings(model: string, file: string): Promise<unknown>
  run(model: string, file: string, inputs: Tensor[]): Promise<FloatTensor[]>
}

/** Width and height to which images are scaled for the model, in pixels. */
const IMAGE_SIZE = 224

interface PictureSettings {
  image_mean: readonly number[]
  image_std: readonly number[]
}

/**
 * Converts an image to the model's input: all red values, then all green and all blue ones, each normalised around 0.
 * The image must be square and opaque.
 */
function imageToTensor(
  { width, height, pixels }: Picture,
  { image_mean, image_std }: PictureSettings,
): Tensor {
  const { data } = resizeImage({ width, height, data: new Uint8ClampedArray(pixels) }, IMAGE_SIZE, IMAGE_SIZE)
  const values = new Float32Array(3 * IMAGE_SIZE * IMAGE_SIZE)
  for (let i = 0; i < IMAGE_SIZE * IMAGE_SIZE; i++)
    for (let c = 0; c < 3; c++)
      values[c * IMAGE_SIZE * IMAGE_SIZE + i] = (data[i * 4 + c]! / 255 - image_mean[c]!) / image_std[c]!
  return { data: values, dims: [1, 3, IMAGE_SIZE, IMAGE_SIZE] }
}

const integerTensor = (ids: readonly number[]): Tensor => ({
  data: BigInt64Array.from(ids, BigInt),
  dims: [1, ids.length],
})

/** Returns the mean of the vectors of a text's tokens, scaled to length 1. */
function normalizedMeanVector({ data, dims }: FloatTensor): Float32Array<ArrayBuffer> {
  const [, count = 1, width = 0] = dims
  const mean = new Float32Array(width)
  for (let i = 0; i < count * width; i++) mean[i % width]! += data[i]! / count
  const length = Math.hypot(...mean)
  return length > 0 ? mean.map((value) => value / length) : mean
}

export function createEmbedder({ settings, run }: ModelHost) {
  const kept = new Map<string, Promise<unknown>>()
  /**
   * Returns the value stored under a key. If there is none yet, creates it with `make`. After a failure, the next call
   * tries again.
   */
  const createOnce = <Value>(key: string, make: () => Promise<Value>): Promise<Value> => {
    const known = kept.get(key) as Promise<Value> | undefined
    if (known) return known
    const made = make()
    kept.set(key, made)
    made.catch(() => kept.delete(key))
    return made
  }
  const tokenizer = (model: string): Promise<Tokenizer> =>
    createOnce(model, async () => {
      const [file, about] = await Promise.all([
        settings(model, 'tokenizer.json'),
        settings(model, 'tokenizer_config.json'),
      ])
      const { model_max_length } = about as { model_max_length: number }
      return createTokenizer(file as TokenizerFile, model_max_length)
    })
  /** Returns the vector for the whole input. Some models also return one for each token. */
  const vectorOfWholeInput = (outputs: FloatTensor[]) => {
    const answer = outputs.find(({ dims }) => dims.length === 2)
    if (!answer) throw new Error('The model answered no vector.')
    return answer.data
  }

  return async (request: EmbedRequest): Promise<Float32Array<ArrayBuffer>> => {
    if (request.op === 'image') {
      const about = await createOnce('pictures', () => settings(IMAGE_TEXT_MODEL, 'preprocessor_config.json'))
      const input = imageToTensor(request.image, about as PictureSettings)
      return vectorOfWholeInput(await run(IMAGE_TEXT_MODEL, 'onnx/vision_model_quantized.onnx', [input]))
    }
    const model = request.op === 'text' ? SENTENCE_MODEL : IMAGE_TEXT_MODEL
    const ids = (await tokenizer(model))(request.text)
    const inputs = [ids, ids.map(() => 1), ids.map(() => 0)].map(integerTensor)
    if (request.op === 'clipText')
      return vectorOfWholeInput(await run(model, 'onnx/text_model_quantized.onnx', inputs))
    const [tokens] = await run(model, 'onnx/model_quantized.onnx', inputs)
    return normalizedMeanVector(tokens!)
  }
}
