import {
  type Color,
  DOCUMENT_GUID,
  FIRST_PAGE_GUID,
  guidKey,
  IDENTITY_MATRIX,
  INTERNAL_CANVAS_GUID,
  type Message,
  type NodeChange,
  type Paint,
  THUMBNAIL_FRAME_GUID,
  THUMBNAIL_PAGE_GUID,
} from '../schema/index.ts'

// rounded to single precision as in stored documents, so that the colour of a stored page compares equal
const PAGE_CHANNEL = Math.fround(245 / 255)
export const DEFAULT_PAGE_COLOR: Color = { r: PAGE_CHANNEL, g: PAGE_CHANNEL, b: PAGE_CHANNEL, a: 1 }

/** Backgrounds for the thumbnails of new documents. Each thumbnail gets one of them. */
export const THUMBNAIL_BACKGROUNDS: readonly Paint[] = [
  solidPaint('#3B27D9'),
  diagonalGradient('#000000', '#00C2E8'),
  diagonalGradient('#000000', '#14C46A'),
  solidPaint('#0C8CE9'),
  diagonalGradient('#0E0A2A', '#7B4DFF'),
  diagonalGradient('#000000', '#FF4F7B'),
  solidPaint('#FF5C2E'),
  diagonalGradient('#101828', '#F5A524'),
  solidPaint('#0F3D2E'),
]

export interface NewDocumentOptions {
  pageName?: string
  libraries?: readonly { libraryKey: string; name: string }[]
  /**
   * The index of the thumbnail's background in `THUMBNAIL_BACKGROUNDS`, or true for a random one. Without this option
   * the document gets no thumbnail page.
   */
  thumbnail?: number | boolean
}

/** Returns the first message of a new document, which creates its pages. */
export function newDocumentMessage(options: NewDocumentOptions = {}): Message {
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    ackID: 0,
    nodeChanges: createDocumentNodes(options),
    blobs: [],
  }
}

export function createDocumentNodes(options: NewDocumentOptions = {}): NodeChange[] {
  const { pageName, libraries = [], thumbnail = false } = options
  const document: NodeChange = {
    guid: DOCUMENT_GUID,
    phase: 'CREATED',
    type: 'DOCUMENT',
    name: 'Document',
    documentColorProfile: 'SRGB',
  }
  if (libraries.length > 0) {
    document.librarySubscriptions = libraries.map(({ libraryKey, name }) => ({ libraryKey, name }))
  }
  if (thumbnail !== false) document.thumbnailInfo = { nodeID: THUMBNAIL_FRAME_GUID, thumbnailVersion: '' }
  return [
    document,
    createFirstPage(pageName),
    {
      guid: INTERNAL_CANVAS_GUID,
      phase: 'CREATED',
      type: 'CANVAS',
      name: 'Internal Only Canvas',
      parentIndex: { guid: DOCUMENT_GUID, position: '~' },
      internalOnly: true,
      visible: false,
    },
    ...(thumbnail === false
      ? []
      : createThumbnailNodes(THUMBNAIL_BACKGROUNDS[chooseBackgroundIndex(thumbnail)])),
  ]
}

export const createFirstPage = (name = 'Page 1'): NodeChange => ({
  guid: FIRST_PAGE_GUID,
  phase: 'CREATED',
  type: 'CANVAS',
  name,
  ...pageFields('!'),
})

const DOCUMENT = guidKey(DOCUMENT_GUID)
const isDocumentRoot = ({ guid, type }: NodeChange) =>
  type === 'DOCUMENT' && guid !== undefined && guidKey(guid) === DOCUMENT
const isPage = ({ type, parentIndex }: NodeChange) =>
  type === 'CANVAS' && parentIndex !== undefined && guidKey(parentIndex.guid) === DOCUMENT

/**
 * Adds a new root record to a document that has lost it. All pages are children of the root, and earlier builds allowed
 * anybody to delete it. If nothing is missing, the same message is returned.
 */
export function restoreDocumentRoot(document: Message): Message {
  const { nodeChanges = [] } = document
  if (nodeChanges.some(isDocumentRoot) || !nodeChanges.some(isPage)) return document
  const others = nodeChanges.filter(({ guid }) => guid && guidKey(guid) !== DOCUMENT)
  return { ...document, nodeChanges: [createDocumentNodes()[0]!, ...others] }
}

/** Returns the page for the document's thumbnail, and the frame on it that shows the thumbnail. */
export function createThumbnailNodes(background: Paint): NodeChange[] {
  return [
    { guid: THUMBNAIL_PAGE_GUID, phase: 'CREATED', type: 'CANVAS', name: 'Thumbnail', ...pageFields('P') },
    {
      guid: THUMBNAIL_FRAME_GUID,
      phase: 'CREATED',
      type: 'FRAME',
      name: 'Thumbnail',
      parentIndex: { guid: THUMBNAIL_PAGE_GUID, position: 'P' },
      visible: true,
      opacity: 1,
      size: { x: 1920, y: 1080 },
      transform: { ...IDENTITY_MATRIX },
      fillPaints: [structuredClone(background)],
    },
  ]
}

const pageFields = (position: string): NodeChange => ({
  parentIndex: { guid: DOCUMENT_GUID, position },
  backgroundColor: { ...DEFAULT_PAGE_COLOR },
  backgroundOpacity: 1,
  backgroundEnabled: true,
})

function chooseBackgroundIndex(choice: number | true): number {
  const count = THUMBNAIL_BACKGROUNDS.length
  const index =
    typeof choice === 'number' && Number.isFinite(choice) ? Math.trunc(choice) : Math.random() * count
  return ((Math.floor(index) % count) + count) % count
}

function solidPaint(color: string): Paint {
  return { type: 'SOLID', color: parseHexColor(color), opacity: 1, visible: true, blendMode: 'NORMAL' }
}

function diagonalGradient(startHex: string, endHex: string): Paint {
  return {
    type: 'GRADIENT_LINEAR',
    color: parseHexColor(startHex),
    opacity: 1,
    visible: true,
    blendMode: 'NORMAL',
    stops: [
      { color: parseHexColor(startHex), position: 0 },
      { color: parseHexColor(endHex), position: 1 },
    ],
    transform: { m00: 0.5, m01: 0.5, m02: 0, m10: -0.5, m11: 0.5, m12: 0.5 },
  }
}

function parseHexColor(text: string): Color {
  const channel = (at: number) => Number.parseInt(text.slice(at, at + 2), 16) / 255
  return { r: channel(1), g: channel(3), b: channel(5), a: 1 }
}
