/** Models that run on this device: the catalogue of models, and the URLs from which pages load their files. */

export interface AiModelFile {
  /** Path in the model's repository, and below the model's folder on this device. */
  path: string
  /** In bytes. */
  size: number
  /**
   * Checksum of the file, as 64 hexadecimal digits. Without one, the model can't be downloaded, because unverified
   * files are never loaded.
   */
  sha256?: string
}

export interface AiModel {
  id: string
  label: string
  /** The features that use the model, as an English text that is translated when it is shown. */
  use: string
  /** SPDX identifier of the licence for the model's weights. */
  license: string
  /** Name of the model's repository on the hub, as "owner/name". */
  repo: string
  /** Commit of the repository from which the files are downloaded. */
  revision: string
  files: readonly AiModelFile[]
}

export interface AiModelInfo extends AiModel {
  /** Total size of the model's files, in bytes. */
  bytes: number
}

export interface AiModelState {
  id: string
  state: 'absent' | 'downloading' | 'ready' | 'error'
  bytes: number
  /** Bytes received so far. Only set during a download. */
  received?: number
  /** Error message for the user. */
  error?: string
}

/** A list of models, and the URL of the hub that has their repositories. */
export interface AiCatalogue {
  hub: string
  models: readonly AiModel[]
}

export const totalModelBytes = ({ files }: Pick<AiModel, 'files'>) =>
  files.reduce((sum, { size }) => sum + size, 0)

/** Whether all files of a model have checksums. Otherwise it can't be downloaded. */
export const hasChecksums = ({ files }: Pick<AiModel, 'files'>): boolean =>
  files.every(({ sha256 }) => sha256)

/** Returns the URL at which pages load a file of a downloaded model. It is relative to the page's own host. */
export const modelFileUrl = (id: string, path: string) =>
  `/_model/${encodeURIComponent(id)}/${path.split('/').map(encodeURIComponent).join('/')}`

export const AI_HUB = 'https://huggingface.co'

/**
 * The models that users can download. Files that end in ".onnx" contain the neural networks, which workers run; all
 * others are small settings.
 */
export const AI_MODELS: readonly AiModel[] = [
  {
    id: 'isnet',
    label: 'ISNet',
    use: 'Remove background, Isolate',
    license: 'Apache-2.0',
    repo: 'imgly/isnet-general-onnx',
    revision: '440dea96dd4a3b06bbbf5abec3e26569dd7ec49f',
    files: [
      {
        path: 'config.json',
        size: 27,
        sha256: 'd0b94ab052ace79177085c66a00a3f014a973edb09999cb0108bb01e65ded060',
      },
      {
        path: 'preprocessor_config.json',
        size: 339,
        sha256: '7f6ea1f0aa49cdc77487e172f3dd67820a842512b4a203b14ffadfb8bd027d40',
      },
      {
        path: 'onnx/model_fp16.onnx',
        size: 88_152_708,
        sha256: '2eb4b5dda7ec41c617e59706e5aafa1f978c9a5f983d2518d9f0ae4d6eb04f20',
      },
    ],
  },
  {
    // full precision, because the half-precision version fails on devices without a graphics card
    id: 'swin2sr-x4',
    label: 'Swin2SR x4',
    use: 'Boost resolution',
    license: 'Apache-2.0',
    repo: '',
    // without a revision and checksums, the model can't be downloaded yet
    revision: '',
    files: [
      { path: 'config.json', size: 830 },
      { path: 'preprocessor_config.json', size: 152 },
      { path: 'onnx/model.onnx', size: 55_046_351 },
    ],
  },
  {
    id: 'lama',
    label: 'LaMa',
    use: 'Erase',
    license: 'Apache-2.0',
    repo: 'opencv/inpainting_lama',
    revision: 'aee6d22f0a13e5e35af1c9a1c3afd62841fc6f3f',
    files: [
      {
        path: 'inpainting_lama_2025jan.onnx',
        size: 92_591_623,
        sha256: '7df918ac3921d3daf0aae1d219776cf0dc4e4935f035af81841b40adcf74fdf2',
      },
    ],
  },
  {
    id: 'clip-vit-b32',
    label: 'CLIP ViT-B/32',
    use: 'Visual search',
    license: 'MIT',
    repo: 'Xenova/clip-vit-base-patch32',
    revision: 'd15189d7028b43f1d3e65039190477f6af591c2a',
    files: [
      {
        path: 'config.json',
        size: 4524,
        sha256: '493ef57ff783e42d1530c91b53469b7fdf8db8a9c1408e86998fcb7899a4f495',
      },
      {
        path: 'preprocessor_config.json',
        size: 520,
        sha256: '6f638fb9401a6d6296feff533ee7efe657b787c49f954f82f5906b36ef2a1b1f',
      },
      {
        path: 'tokenizer.json',
        size: 2_224_119,
        sha256: 'f7f3b7af117d467b58374797691a6438d3e6b9e9cef800dfd5dced7f697a90cd',
      },
      {
        path: 'tokenizer_config.json',
        size: 775,
        sha256: '60ba2912bc6344c94bc16bbdec27fa1209409167b6f2fdf3cfe9e65462ea3967',
      },
      {
        path: 'special_tokens_map.json',
        size: 472,
        sha256: 'c4864a9376a8401918425bed71fc14fc0e81f9b59ec45c1cf96cccb2df508eac',
      },
      {
        path: 'onnx/vision_model_quantized.onnx',
        size: 89_117_001,
        sha256: '583fd1110a514667812fee7d684952aaf82a99b959760c8d7dca7e0ab9839299',
      },
      {
        path: 'onnx/text_model_quantized.onnx',
        size: 64_504_507,
        sha256: '73baab855d406190da9faa498cfedf65f15cf309f4cc7385b7b032e6d08e5c3a',
      },
    ],
  },
  {
    id: 'minilm-l6',
    label: 'all-MiniLM-L6-v2',
    use: 'Text search',
    license: 'Apache-2.0',
    repo: 'Xenova/all-MiniLM-L6-v2',
    revision: '751bff37182d3f1213fa05d7196b954e230abad9',
    files: [
      {
        path: 'config.json',
        size: 650,
        sha256: '7135149f7cffa1a573466c6e4d8423ed73b62fd2332c575bf738a0d033f70df7',
      },
      {
        path: 'tokenizer.json',
        size: 711_661,
        sha256: 'da0e79933b9ed51798a3ae27893d3c5fa4a201126cef75586296df9b4d2c62a0',
      },
      {
        path: 'tokenizer_config.json',
        size: 366,
        sha256: '9261e7d79b44c8195c1cada2b453e55b00aeb81e907a6664974b4d7776172ab3',
      },
      {
        path: 'special_tokens_map.json',
        size: 125,
        sha256: 'b6d346be366a7d1d48332dbc9fdf3bf8960b5d879522b7799ddba59e76237ee3',
      },
      {
        path: 'onnx/model_quantized.onnx',
        size: 22_972_370,
        sha256: 'afdb6f1a0e45b715d0bb9b11772f032c399babd23bfc31fed1c170afc848bdb1',
      },
    ],
  },
]
