import type { Message, NodeChange } from '../schema/index.ts'

const hasTrackSizes = ({ gridColumnSizes, gridRowSizes }: NodeChange): boolean =>
  [gridColumnSizes, gridRowSizes].some((sizes) => (sizes?.entries?.length ?? 0) > 0)

const isUnexportable = (node: NodeChange): boolean =>
  node.strokeBrush !== undefined ||
  (node.type === 'TEXT_PATH' && node.textPathStart !== undefined) ||
  (node.stackMode === 'GRID' && hasTrackSizes(node)) ||
  // an override doesn't say what kind of layer it changes, so these fields count in every override
  (node.symbolData?.symbolOverrides ?? []).some(
    (each) => each.strokeBrush !== undefined || hasTrackSizes(each),
  )

/** Whether a document contains artwork that other programs can't represent, so that it must be converted for them. */
export const hasUnexportableArtwork = ({ nodeChanges = [] }: Message): boolean =>
  nodeChanges.some(isUnexportable)
