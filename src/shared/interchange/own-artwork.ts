import type { Message, NodeChange } from '../schema/index.ts'

const hasSizes = ({ gridColumnSizes, gridRowSizes }: NodeChange): boolean =>
  [gridColumnSizes, gridRowSizes].some((sizes) => (sizes?.entries?.length ?? 0) > 0)

const isOwn = (node: NodeChange): boolean =>
  node.strokeBrush !== undefined ||
  (node.type === 'TEXT_PATH' && node.textPathStart !== undefined) ||
  (node.stackMode === 'GRID' && hasSizes(node)) ||
  // an instance's changes don't say of which kind their layers are
  (node.symbolData?.symbolOverrides ?? []).some((each) => each.strokeBrush !== undefined || hasSizes(each))

/** Whether a document holds artwork that other programs can't keep as it is. */
export const holdsOwnArtwork = ({ nodeChanges = [] }: Message): boolean => nodeChanges.some(isOwn)
