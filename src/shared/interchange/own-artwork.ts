import type { Message, NodeChange } from '../schema/index.ts'

const isOwn = ({ type, strokeBrush, textPathStart, stackMode, ...node }: NodeChange): boolean =>
  strokeBrush !== undefined ||
  (type === 'TEXT_PATH' && textPathStart !== undefined) ||
  (stackMode === 'GRID' &&
    [node.gridColumnSizes, node.gridRowSizes].some((sizes) => (sizes?.entries?.length ?? 0) > 0))

/** Whether a document holds artwork that other programs can't keep as it is. */
export const holdsOwnArtwork = ({ nodeChanges = [] }: Message): boolean => nodeChanges.some(isOwn)
