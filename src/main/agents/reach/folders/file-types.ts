/**
 * Folders with generated or downloaded files, often thousands of them. Listings show the folders' names, but their
 * contents are neither listed nor searched.
 */
export const GENERATED_FOLDERS: ReadonlySet<string> = new Set([
  ...['node_modules', 'bower_components', 'vendor', 'Pods', 'target', 'dist', 'build', 'out', 'coverage'],
  ...[
    '.next',
    '.nuxt',
    '.cache',
    '.gradle',
    '.venv',
    'venv',
    '__pycache__',
    '.tox',
    '.svn',
    '.hg',
    'DerivedData',
  ],
])

const BINARY =
  `png jpe?g gif webp avif heic bmp ico tiff? psd ai pdf eps mp[34] m4[av] mov avi mkv webm wav flac aac og[gv] zip
  gz tgz bz2 xz 7z rar jar war dmg iso exe dll so dylib a o class pyc wasm ttf otf woff2? eot sqlite3? db fig sketch
  docx? xlsx? pptx? bin dat`
    .split(/\s+/)
    .join('|')
export const BINARY_EXTENSION = new RegExp(`\\.(?:${BINARY})$`, 'i')

/** Extensions of the image formats that `detectImageType` recognises. */
export const IMAGE_EXTENSION = /\.(?:png|jpe?g|gif|webp)$/i

const CHECKED_BYTES = 8000

export const isBinary = (bytes: Uint8Array): boolean => bytes.subarray(0, CHECKED_BYTES).includes(0)
