/** Small replacements for the two models of visual search. Images match by their colours, texts by common words. */
import { createFakeImageEmbeddingModel, createFakeTextEmbeddingModel } from './graphs.ts'
import type { ModelFiles } from './repository.ts'

const json = (value: unknown) => Buffer.from(JSON.stringify(value))
const LETTERS = [...'abcdefghijklmnopqrstuvwxyz0123456789']

/**
 * Returns the files of both models. The tokenizer treats each of `vocabulary` as one token and splits all other words
 * into single characters.
 */
export function createFakeSearchModelFiles(vocabulary: readonly string[] = []): ModelFiles {
  const tokens = [
    '[UNK]',
    '[CLS]',
    '[SEP]',
    ...vocabulary,
    ...LETTERS,
    ...LETTERS.map((letter) => `##${letter}`),
  ]
  const tokenizer = {
    'tokenizer.json': json({
      model: { type: 'WordPiece', vocab: Object.fromEntries(tokens.map((token, i) => [token, i])) },
      post_processor: { cls: ['[CLS]', 1], sep: ['[SEP]', 2] },
    }),
    'tokenizer_config.json': json({ model_max_length: 77 }),
  }
  return {
    'clip-vit-b32': {
      ...tokenizer,
      'preprocessor_config.json': json({ image_mean: [0.48, 0.46, 0.41], image_std: [0.27, 0.26, 0.28] }),
      'onnx/vision_model_quantized.onnx': createFakeImageEmbeddingModel(),
      'onnx/text_model_quantized.onnx': createFakeTextEmbeddingModel(512),
    },
    'minilm-l6': { ...tokenizer, 'onnx/model_quantized.onnx': createFakeTextEmbeddingModel(384) },
  }
}
