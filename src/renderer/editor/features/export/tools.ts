/*
 * Lets an agent export layers and whole pages as image files. exportNodes checks the permission
 * and the arguments, turns each target into an item with refs and settings, and passes all items
 * to one render call. Mistakes in the arguments end the call through rejectCall before anything is
 * rendered, while problems with single files or settings are listed beside the files that worked.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { MAX_TOOL_FILE_BYTES, MAX_TOOL_FILES } from '../../../../shared/agents/attachments.ts'
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import {
  animatedLabel,
  isAnimatedSetting,
  parseAnimatedSetting,
} from '../../../../shared/export/animated/settings.ts'
import { findImageFormat, IMAGE_FORMAT_NAMES } from '../../../../shared/export/image-formats.ts'
import { missingContentMessage } from '../../../../shared/export/loss-messages.ts'
import { exportFormatLabel, mimeOfExport } from '../../../../shared/export/setting-labels.ts'
import {
  nextExportSetting,
  parseExportSize,
  type Setting,
  withExportFormat,
  withExportSize,
} from '../../../../shared/export/settings.ts'
import {
  type AgentToolFunctions,
  normalizeLayerId,
  rejectCall,
  requireNamedLayerIds,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { EXPORT_FORBIDDEN_ERROR, isExportAllowed } from '../../controller/permissions.ts'
import { type ExportItem, renderExportItems } from '../../export/render.ts'

type Args = Readonly<Record<string, unknown>>

/**
 * Builds the one setting that applies to all targets unless their own settings are used.
 */
function exportSettingFromArgs({ format, scale, suffix }: Args): Setting {
  // A missing format means PNG, and upper and lower case don't matter. In the message, the last
  // comma is replaced, so that "PNG, JPG, SVG, PDF" reads "PNG, JPG, SVG or PDF".
  const type =
    findImageFormat(String(format ?? 'PNG').toUpperCase()) ??
    rejectCall(
      `format: ${IMAGE_FORMAT_NAMES.map(exportFormatLabel)
        .join(', ')
        .replace(/, (\w+)$/, ' or $1')}.`,
    )
  let setting = withExportFormat(nextExportSetting([]), type)
  // Accepts the number 2 as well as a string such as "512w". A blank string counts as no scale,
  // and the size of the default setting stays.
  if (typeof scale === 'number' || (typeof scale === 'string' && scale.trim())) {
    const constraint =
      parseExportSize(String(scale)) ??
      rejectCall(`scale: "2x", "0.5x", "512w" or "300h" (got ${JSON.stringify(scale)}).`)
    setting = withExportSize(setting, constraint)
  }
  return typeof suffix === 'string' ? { ...setting, suffix: suffix.slice(0, 100) } : setting
}

/**
 * Returns the visible layers directly on a page. To export a page as one image, these layers are exported together,
 * which also works for pages that aren't open.
 */
function requireVisibleTopLevelLayers({ ed: { engine } }: ToolEnv, { guid, name }: NodeRecord): string[] {
  // A layer is left out only if visible is exactly false; a missing value counts as visible.
  const inside = engine.readNode(guid, { fields: [], childIds: true })?.childIds ?? []
  const shown = engine.readNodes(inside, { fields: ['visible'] }).filter(({ visible }) => visible !== false)
  return shown.length > 0 ? shown.map((each) => each.guid) : rejectCall(`The page ${name} is empty.`)
}

async function exportNodes(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  if (!isExportAllowed(ed)) rejectCall(EXPORT_FORBIDDEN_ERROR)
  // Anything but an array becomes an empty list, which the next line rejects. Ids that normalize
  // to nothing are dropped.
  const ids = Array.isArray(args.nodeIds) ? args.nodeIds.map(normalizeLayerId).filter(Boolean) : []
  if (ids.length === 0) rejectCall('export_nodes: nodeIds (layers or pages) required.')
  // A layer that is named twice is exported once, and counts once towards the file limit.
  const targets = [...new Set(requireNamedLayerIds(env, { nodeIds: ids }, 'export_nodes'))]
  // Runs even if the layers' own settings are used, so a wrong format or scale is rejected in that
  // case too.
  const setting = exportSettingFromArgs(args)
  const nodes = ed.engine.readNodes(targets, { fields: ['name', 'exportSettings'] })
  const animations: string[] = []
  const items = nodes.map((node): ExportItem => {
    const own = (args.useNodeSettings === true ? (node.exportSettings ?? []) : [setting]) as Setting[]
    // A page is a node of the type CANVAS. Its layers become the refs of a single item, so they
    // end up together in one image.
    const refs = node.type === 'CANVAS' ? requireVisibleTopLevelLayers(env, node) : [node.guid]
    const name = node.name || node.guid
    // Animated settings can't be rendered here. They are noted for the result, and the item below
    // keeps only the others.
    for (const animated of own.filter(isAnimatedSetting))
      animations.push(
        `${name}: ${animatedLabel(parseAnimatedSetting(animated).format)} is made by export_animation`,
      )
    return { refs, name, settings: own.filter((each) => !isAnimatedSetting(each)) }
  })
  // Animated settings don't count as files, but they do count as settings: a layer with only MP4
  // passes the first check and gets the hint about export_animation instead of the message that it
  // has no settings.
  const count = items.reduce((sum, { settings }) => sum + settings.length, 0)
  if (count + animations.length === 0)
    rejectCall(
      'None of these layers has export settings: give a format, or add settings with set_properties {exportSettings}.',
    )
  // Checked before rendering, so that a call that is too large costs no work.
  if (count > MAX_TOOL_FILES)
    rejectCall(`nodeIds: at most ${MAX_TOOL_FILES} files at once (these would be ${count}).`)
  const { files, failed, lacking } = await renderExportItems(ed, items)
  // The size of a file is known only after rendering, so files that are too large are removed here
  // and listed as problems.
  const isSmall = ({ bytes }: { bytes: Uint8Array }) => bytes.length <= MAX_TOOL_FILE_BYTES
  const kept = files.filter(isSmall)
  const problems = [
    ...failed,
    ...animations,
    ...files.filter((file) => !isSmall(file)).map(({ name }) => `${name}: too large, take a smaller scale`),
  ]
  // The text has only names and byte counts; the data itself goes into files. The flag after the
  // text is true if no file is left.
  return {
    ...createTextResult(
      {
        exported: kept.map(({ name, bytes }) => ({ name, bytes: bytes.length })),
        ...(problems.length > 0 && { failed: problems }),
        ...(lacking && { note: missingContentMessage(lacking) }),
      },
      kept.length === 0,
    ),
    files: kept.map(({ name, bytes }) => ({
      name,
      data: bytes,
      mimeType: mimeOfExport(name),
    })),
  }
}

export const tools: AgentToolFunctions = { export_nodes: exportNodes }
