/*
 * Connects the general `ColorPicker` to what is being edited: a paint of the selected layers, the
 * page's background or a colour used across the selection. `PaintPicker` chooses the component by
 * the kind of target, and each one turns picker changes into its own kind of write. For layers,
 * `LayerPaintPicker` follows the opened paint within its list and `SinglePaintPicker` edits it,
 * with hooks that add the image and pattern controls. Edits made in the picker pass along a
 * `ChangeInfo`, whose `final` is false during a drag, and `onCancel` drops the edit in progress.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { pageColorToStore } from '../../../../shared/design/page-color.ts'
import { isGradient, type PickerPaint } from '../../../../shared/design/paint.ts'
import { convertToCroppedImage } from '../../../../shared/look/image-placement.ts'
import { SHADER_FILLS } from '../../../../shared/look/shader-presets.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import {
  type ChangeInfo,
  ColorPicker,
  type ColorPickerProps,
  IconButton,
  useT,
  useTheme,
} from '../../../design/index.ts'
import { findImageAction } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useImageUrl, useNodes } from '../../controller/hooks.ts'
import {
  applyPickerPaint,
  isGradientType,
  isImageLike,
  type Paint,
  paintImageHash,
  rotateGradient90,
  toPickerPaint,
} from '../../images/paints.ts'
import { hashToBytes, normalizeImageHash, placeholderFields } from '../../images/thumb-hash.ts'
import { bindPaintColor } from '../../variables/binding.ts'
import { applyStyle } from '../../variables/styles.ts'
import { createVariableInFirstCollection } from '../../variables/variables.ts'
import {
  applyStyleToSelectionColor,
  bindSelectionColor,
  ColorUseTracker,
  cancelSelectionColorEdit,
  paintOf,
  styleIdOf,
  writeSelectionColor,
  writeSelectionGradient,
} from '../colors/change-colors.ts'
import { mostUsedPageColors } from '../colors/collect-colors.ts'
import { ShaderPickerPopover, ShaderSettings } from '../effects/Shaders.tsx'
import { toShaderPaint } from '../effects/shader.ts'
import { readLayers } from '../handlers.ts'
import { useTrackedEntry } from '../list-entries.ts'
import { idsOf } from '../mixed.ts'
import type { PickerProps, PickTarget } from '../places.ts'
import { useSelectedTextStyles, withSelectedTextStyle } from '../selected-text.ts'
import { writeListKeepingVariableValues } from '../variable-values.ts'
import { colorVariableScope, type PaintField } from '../variables/field-bindings.ts'
import { VariableList } from '../variables/VariableList.tsx'
import { OpenVariablesButton } from '../variables/VariablePicker.tsx'
import { chooseImageForPaint } from './choose-image.ts'
import { backgroundColorBehind, contrastCategoryOfLayers } from './contrast.ts'
import { ImageAdjustments, ImageCropper } from './ImageControls.tsx'
import { adaptCropToLayer, haveSameCrop, isUnrotatedImage } from './image-crop.ts'
import { GifPreview, VideoPreview } from './MediaPreview.tsx'
import { PICKED_CHANGE, paintFromPicker, paintsOf, writePaints } from './paint-edits.ts'
import { useLayerPreviewUrl, usePatternSourcePick } from './pattern-source.ts'
import { useSwatchSets } from './swatches.ts'
import { useGradientHandles } from './use-gradient-handles.ts'

/**
 * Narrows the union of targets to one kind, so that each picker can use the members of its own
 * target without checking again.
 */
type TargetOf<Kind extends PickTarget['kind']> = Extract<PickTarget, { kind: Kind }>
interface Props<Kind extends PickTarget['kind']> extends Omit<PickerProps, 'target'> {
  target: TargetOf<Kind>
}

/** Popover for choosing a fill, a stroke, the page's colour or one of the selection's colours. */
export function PaintPicker({ target, ...props }: PickerProps) {
  // Going from fill to stroke changes the key and so mounts a new picker. Otherwise state such as
  // the document colours read at opening would carry over.
  const key = target.kind === 'paint' ? target.field : target.kind
  if (target.kind === 'page') return <PageColorPicker key={key} target={target} {...props} />
  if (target.kind === 'colors') return <SelectionColorPicker key={key} target={target} {...props} />
  return <LayerPaintPicker key={key} target={target} {...props} />
}

/**
 * Returns the properties that all colour pickers of the panel have in common: the document's colours, and the position
 * next to the panel.
 */
function useCommonPickerProps(ed: EditorController, anchor: DOMRect, onClose: () => void) {
  const { sets, set, onSet } = useSwatchSets()
  // read the colours only when the picker opens, so that swatches don't move away while the user changes a colour
  const [documentColors] = useState(() => mostUsedPageColors(ed))
  return {
    anchor,
    placement: 'left-of-panel',
    documentColors,
    swatchSets: sets,
    swatchSet: set,
    onSwatchSetChange: onSet,
    onClose,
  } satisfies Partial<ColorPickerProps>
}

function PageColorPicker({ target, canvasColor, onClose }: Props<'page'>) {
  const ed = useEditor()
  const theme = useTheme().resolved
  const base = useCommonPickerProps(ed, target.anchor, onClose)
  // The picker wants an opaque colour and a separate opacity. A canvas colour with alpha 0.5 is
  // passed as alpha 1 with opacity 0.5, and `onChange` joins the two again before storing. A part
  // that a change leaves out keeps its current value.
  const { a, ...color } = canvasColor
  return (
    <ColorPicker
      {...base}
      value={{ type: 'SOLID', color: { ...color, a: 1 }, opacity: a }}
      plain
      onChange={({ color: next = { ...color, a: 1 }, opacity = a }, info) =>
        ed.edit('Page colour', info, () =>
          ed.engine.setProps([target.page], {
            backgroundColor: pageColorToStore({ ...next, a: opacity }, theme),
          }),
        )
      }
      onCancel={() => ed.cancelEdit()}
    />
  )
}

function SelectionColorPicker({ target, onClose }: Props<'colors'>) {
  const t = useT()
  const ed = useEditor()
  const base = useCommonPickerProps(ed, target.anchor, onClose)
  // A new list of uses from the parent means that another colour is being edited, so it gets a
  // tracker of its own.
  const followed = useMemo(() => new ColorUseTracker(ed, target.uses), [ed, target.uses])
  // Remembers which tracker the uses came from. After the tracker has changed, the next line
  // ignores this outdated state and takes the uses from `target` until the effect below has stored
  // new ones.
  const [seen, setSeen] = useState({ followed, uses: target.uses })
  const { uses } = seen.followed === followed ? seen : target
  // The first use stands for all: its paint is what the picker shows, and the picker closes when
  // that paint no longer exists.
  const [first] = uses
  const [node] = useNodes(first ? [first.guid] : [])
  const paint = first && paintOf(node, first)
  const isGone = !paint
  useEffect(() => {
    if (isGone) onClose()
  }, [isGone, onClose])
  // Whether the user is dragging in the picker. During a drag, the list of layers that use the colour isn't refreshed,
  // because this takes too long.
  const isDragging = useRef(false)
  // Runs when the first layer changes, for example after an edit, and looks up where the colour is
  // used now. Storing the result renders the picker again with the new places.
  useEffect(() => {
    if (node && !isDragging.current) setSeen({ followed, uses: followed.currentUses() })
  }, [followed, node])
  if (!paint) return null
  // Returns the uses to write to and notes whether a drag goes on. The flag is read before it is
  // updated, so the first step of a drag still looks the uses up, while the later steps and the
  // final one work with the list from the last render.
  const currentUses = (info: ChangeInfo = PICKED_CHANGE) => {
    const now = isDragging.current ? uses : followed.currentUses()
    isDragging.current = !info.final
    return now
  }
  const value = toPickerPaint(paint)
  const gradient = isGradient(value)
  const style = node && styleIdOf(node, first)
  // If the paint is a gradient or is about to become one, the whole paint is written. Going from
  // solid to solid writes only the colour, plus the opacity if it differs from that of the first
  // use, so a mere change of colour doesn't send an opacity for the other uses.
  const onChange = (next: PickerPaint, info: ChangeInfo) => {
    if (isGradientType(paint.type) || next.type !== 'SOLID')
      return writeSelectionGradient(ed, currentUses(info), next, info)
    const { color, opacity } = next
    writeSelectionColor(
      ed,
      currentUses(info),
      { color, ...(opacity !== (paint.opacity ?? 1) && { opacity }) },
      info,
    )
  }
  return (
    <ColorPicker
      {...base}
      value={value}
      plain={!gradient}
      paintTypes={['SOLID', 'GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR', 'GRADIENT_DIAMOND']}
      startInLibraries={!!style || colorVariableId(paint) !== null}
      libraries={
        <VariableList
          types={gradient ? [] : ['COLOR']}
          consumer={first.guid}
          current={style ? null : colorVariableId(paint)}
          currentStyle={style}
          styleKind="FILL"
          label={t('Libraries')}
          onPick={({ id }) => bindSelectionColor(ed, currentUses(), id)}
          onPickStyle={(style) => {
            applyStyleToSelectionColor(ed, currentUses(), style)
            onClose()
          }}
        />
      }
      onChange={onChange}
      onCancel={() => {
        // A cancelled drag may not deliver a final change. If the flag stayed set, the next edit
        // would work with the old list of uses.
        isDragging.current = false
        cancelSelectionColorEdit(ed)
      }}
    />
  )
}

/**
 * One shared array, so that a missing list is the same object on each render.
 */
const NONE: readonly Paint[] = []

/**
 * Keeps the picker on the paint it was opened for, even if that paint moves within the list, and
 * closes it once the paint is gone. The inner picker is mounted only while there is a paint, so it
 * needn't handle a missing one when it renders. The entry's name as key gives a different paint a
 * fresh picker.
 */
function LayerPaintPicker({ target, nodes: layers, canvasColor, onClose }: Props<'paint'>) {
  const { field, index } = target
  const { nodes } = useSelectedTextStyles(layers)
  const [first] = nodes
  const paints = first ? paintsOf(first, field) : NONE
  const entry = useTrackedEntry(target, index, paints)
  const isGone = !entry
  useEffect(() => {
    if (isGone) onClose()
  }, [isGone, onClose])
  return entry && first ? (
    <SinglePaintPicker
      key={entry.name}
      target={target}
      nodes={nodes}
      canvasColor={canvasColor}
      onClose={onClose}
      paints={paints}
      entry={entry}
      first={first}
    />
  ) : null
}

/**
 * The props once the paint has been found: `entry.index` is its present place in `paints`, which
 * belongs to `first`.
 */
interface OpenPaintProps extends Props<'paint'> {
  first: NodeRecord
  paints: readonly Paint[]
  entry: NonNullable<ReturnType<typeof useTrackedEntry>>
}

function SinglePaintPicker({ target, nodes, canvasColor, onClose, paints, entry, first }: OpenPaintProps) {
  const t = useT()
  const ed = useEditor()
  const { field } = target
  // Comes from the tracked entry and not from `target.index`, which is the place the paint had
  // when the picker opened.
  const { index } = entry
  const paint = paints[index]!
  const refs = idsOf(nodes)
  const base = useCommonPickerProps(ed, target.anchor, onClose)
  const label = field === 'fillPaints' ? 'Fill' : 'Stroke'
  // Reads the current paints and the index of the edited one. They may have changed, because a chosen image can arrive
  // after the picker has closed and other users can edit the list.
  const readCurrentPaints = () => {
    const node = ed.store.readNode(first.guid)
    const list = node ? paintsOf(withSelectedTextStyle(ed, node).node, field) : NONE
    return { list, at: entry.placeIn(list) }
  }
  // Writes a separate paint to each layer, all within one edit. The rest of the list is taken from
  // the first layer, so the layers end up with the same paints apart from the one at `at`. Nothing
  // is written if the paint has been removed.
  const writePaintPerLayer = (paintFor: (layer: NodeRecord) => Paint, info: ChangeInfo) => {
    const { list, at } = readCurrentPaints()
    if (at < 0) return
    ed.edit(label, info, () => {
      for (const layer of readLayers(ed, refs))
        writeListKeepingVariableValues(ed, [layer.guid], field, list.with(at, paintFor(layer)))
    })
  }
  const writePaint = (next: Paint, info: ChangeInfo = PICKED_CHANGE) => {
    const { list, at } = readCurrentPaints()
    const now = list[at]
    // A removed paint has no place in the list, so a late result such as an imported image is
    // dropped here.
    if (!now) return
    // Tells whether this change leaves the crop alone, as a change of exposure does.
    const isLeft = haveSameCrop(now, next)
    if (!isImageLike(next) || next.imageScaleMode !== 'STRETCH' || (isLeft && refs.length === 1))
      return writePaints(ed, refs, field, list.with(at, next), label, info)
    // write the image to each layer separately, because layers with different proportions show different parts of it
    writePaintPerLayer((layer) => {
      // With two layers that crop the image differently, a change of exposure keeps the transform
      // of each. If the crop itself changed, or this layer has no cropped image at that place, the
      // new crop is fitted to the layer's size instead.
      const own = paintsOf(layer, field)[at]
      return isLeft && own?.imageScaleMode === 'STRETCH'
        ? { ...next, transform: own.transform }
        : adaptCropToLayer(next, layer.size)
    }, info)
  }
  /** Starts cropping an image. Each layer first keeps showing the part that it already shows. */
  const startCropping = (picture: Paint, info: ChangeInfo) =>
    writePaintPerLayer(({ size }) => convertToCroppedImage(picture, size ?? { x: 1, y: 1 }), info)
  // Looks like a ref, but each access reads the store. Callbacks that finish later can thus build
  // on the paint as it is by then and don't undo edits made in between. If the paint is gone, the
  // rendered one is returned, and `writePaint` then ignores the change.
  const latest = {
    get current() {
      const { list, at } = readCurrentPaints()
      return list[at] ?? paint
    },
  }
  const cancel = () => ed.cancelEdit()

  const gradient = isGradientType(paint.type)
  const stops = useGradientHandles(ed, refs, field, index, gradient)
  const make = field === 'fillPaints' ? findImageAction('make-image') : null
  // Null hides the command. That happens for strokes, without a matching action, and when the
  // action says explicitly that it is disabled; an action without an `enabled` check counts as
  // available.
  const onMakeImage = make?.enabled?.(ed) === false ? null : (make?.run ?? null)
  const image = useImagePickerProps({
    paint,
    layer: first.size,
    latest,
    set: writePaint,
    cancel,
    onMakeImage:
      onMakeImage &&
      (() => {
        onClose()
        onMakeImage(ed)
      }),
  })
  const pattern = usePatternPickerProps({ refs, field, index, paints, paint })
  // The element that the list of shaders is attached to, or null while the list is closed.
  const [shaders, setShaders] = useState<Element | null>(null)
  const custom = paint.type === 'CUSTOM'
  // Computed again only when the layer or the canvas colour changes, not on every render during a
  // drag.
  const background = useMemo(
    () => backgroundColorBehind(ed, first.guid, canvasColor),
    [ed, first.guid, canvasColor],
  )

  const onChange = (next: PickerPaint, info: ChangeInfo) => {
    const now = latest.current
    // The picker calls this mode CROP, while a cropped image is stored as STRETCH. Only the switch
    // into it needs the conversion; an image that is already cropped goes through `writePaint`
    // like any other change.
    if (next.imageScaleMode === 'CROP' && now.imageScaleMode !== 'STRETCH' && isImageLike(now))
      startCropping(now, info)
    else writePaint(paintFromPicker(now, next), info)
  }
  // Turns the paint's colour into a variable and binds the paint to it. Creating, resetting the
  // opacity and binding run in one batch, and nothing else happens if no variable could be
  // created.
  const createVariableFromPaint = () => {
    const { color, opacity = 1 } = paint
    if (paint.type !== 'SOLID' || !color) return
    ed.batch('Create variable', () => {
      // The opacity becomes the variable's alpha. A paint at 0.5 gives a colour with alpha 0.5,
      // and if the paint kept its own 0.5 too, the result would show at 0.25.
      const value = { r: color.r, g: color.g, b: color.b, a: opacity }
      const id = createVariableInFirstCollection(ed, 'COLOR', { kind: 'literal', value })
      if (!id) return
      // reset the paint's opacity, because the variable's colour now contains it
      if (opacity !== 1)
        writeListKeepingVariableValues(ed, refs, field, paints.with(index, { ...paint, opacity: 1 }))
      bindPaintColor(ed, refs, field, index, id)
    })
  }
  return (
    <>
      <ColorPicker
        {...base}
        {...image}
        value={toPickerPaint(paint)}
        {...stops}
        // keep the picker open when the user clicks the canvas to move the gradient's handles or to choose the
        // pattern's source
        ignore={gradient || pattern?.selecting ? ed.canvas : undefined}
        onChange={onChange}
        onCancel={cancel}
        contrastBackground={field === 'fillPaints' && !custom ? background : undefined}
        contrastCategory={contrastCategoryOfLayers(nodes)}
        pattern={pattern}
        onRotateGradient={() => writePaint(rotateGradient90(latest.current))}
        shader={
          custom ? (
            <ShaderSettings
              target={paint}
              onChange={(next, info) => writePaint(next as Paint, info)}
              onCancel={cancel}
              onChoose={setShaders}
            />
          ) : undefined
        }
        onShaders={setShaders}
        headerActions={
          paint.type === 'SOLID' &&
          !colorVariableId(paint) && (
            <IconButton
              icon="24.plus.small"
              label={t('Create color variable')}
              onClick={createVariableFromPaint}
            />
          )
        }
        startInLibraries={colorVariableId(paint) !== null}
        libraries={
          <VariableList
            types={['COLOR']}
            scope={colorVariableScope(nodes, field)}
            consumer={first.guid}
            current={colorVariableId(paint)}
            styleKind="FILL"
            label={t('Libraries')}
            onPick={({ id }) => bindPaintColor(ed, refs, field, index, id)}
            onPickStyle={({ id }) => {
              applyStyle(ed, refs, field === 'fillPaints' ? 'fill' : 'stroke', id)
              onClose()
            }}
            footer={<OpenVariablesButton onDone={onClose} />}
          />
        }
      />
      {shaders && (
        <ShaderPickerPopover
          anchor={shaders}
          placement="left"
          title="Shader fills"
          list={SHADER_FILLS}
          onPick={(preset) => {
            // Starts from the paint as it is now, because it may have changed since the list was
            // opened.
            writePaint(toShaderPaint(preset, latest.current))
            setShaders(null)
          }}
          onClose={() => setShaders(null)}
        />
      )}
    </>
  )
}

interface ImageInputs {
  paint: Paint
  /** Size of the layer that has this paint. */
  layer?: { x: number; y: number }
  /**
   * Read this instead of `paint` after waiting for something, since `paint` is only the value at
   * the time of rendering.
   */
  latest: { readonly current: Paint }
  set: (paint: Paint, info?: ChangeInfo) => void
  cancel: () => void
  /** Opens the dialog for generating an image. Null if images can't be generated. */
  onMakeImage: (() => void) | null
}

/** Returns the controls that the colour picker shows for images, GIFs and videos. */
export function useImagePickerProps({
  paint,
  layer,
  latest,
  set,
  cancel,
  onMakeImage,
}: ImageInputs): Partial<ColorPickerProps> {
  const t = useT()
  const ed = useEditor()
  const url = useImageUrl(paintImageHash(paint))
  // Choosing a file takes time, so the new paint is built on the latest one when the image
  // arrives. It first becomes an image paint, then takes over the members of the patch, and
  // finally loses those in `drop`, which therefore win over the patch.
  const choose = () =>
    void chooseImageForPaint(ed, (patch, drop) => {
      const next = {
        ...applyPickerPaint(latest.current, { ...toPickerPaint(latest.current), type: 'IMAGE' }),
        ...patch,
      }
      for (const member of drop) delete next[member]
      set(next)
    })
  // The hooks above run for every type of paint, so that their order stays the same when a paint
  // turns into an image or stops being one.
  if (!isImageLike(paint)) return {}
  // Falsy unless the paint is a video with a usable hash, so it also decides which preview is
  // shown.
  const video = paint.type === 'VIDEO' && normalizeImageHash(paint.video?.hash)
  const gif = normalizeImageHash(paint.animatedImage?.hash)
  // True when the image is cropped freely. Only then can the cropper appear, and the button for
  // rotating is offered in the other modes only.
  const free = paint.imageScaleMode === 'STRETCH'
  const has = url !== null
  // A video wins over a GIF, and both win over the cropper. The cropper also needs a loaded image
  // that isn't rotated; if nothing fits, there is no preview.
  const preview = video ? (
    <VideoPreview hash={video} />
  ) : gif ? (
    <GifPreview
      hash={gif}
      frame={paint.animationFrame ?? 0}
      onCover={async (animationFrame, still) => {
        // The still is imported like a file from the user, because a paint refers to its image by
        // hash. The paint's image name is kept, with "GIF" as the fallback.
        const file = new File([still], `${paint.image?.name ?? 'GIF'}.png`, { type: still.type })
        const [cover] = (await ed.images.importFiles([file])).images
        // Gives up without changing the paint if the import returned no image or the editor didn't
        // become free. `latest` is read only after both waits, so it includes edits made in the
        // meantime.
        if (!cover || !(await ed.whenFree())) return
        // remove the thumbnail and the blurred placeholder too, because they show the former frame
        const { imageThumbnail: _, thumbHash: __, ...now } = latest.current
        const image = { hash: hashToBytes(cover.hash), name: paint.image?.name }
        // The placeholder of the new cover is added after the old one was removed. The animated
        // file itself stays in the paint, which only gets another still image and frame number.
        set({ ...now, image, ...placeholderFields(cover), animationFrame } as Paint)
      }}
    />
  ) : free && has && isUnrotatedImage(paint) ? (
    <ImageCropper paint={paint} url={url} layer={layer} onChange={set} onCancel={cancel} />
  ) : undefined
  // Once there is a preview, uploading gets a button of its own. Rotating adds 90° and wraps
  // around, so that 270 becomes 0.
  return {
    imageUrl: url,
    onChooseImage: choose,
    onMakeImage,
    imagePreview: preview,
    imageAction: (
      <>
        {preview && <IconButton icon="24.upload" label={t('Upload from computer')} onClick={choose} />}
        {!free && (
          <IconButton
            icon="24.refresh"
            label={t('Rotate 90°')}
            onClick={() => set({ ...paint, rotation: ((paint.rotation ?? 0) + 90) % 360 })}
          />
        )}
      </>
    ),
    imageControls: has && <ImageAdjustments paint={paint} onChange={set} onCancel={cancel} />,
  }
}

interface PatternTarget {
  refs: readonly string[]
  field: PaintField
  index: number
  paints: readonly Paint[]
  paint: Paint
}

/**
 * Returns the pattern controls, or undefined for another type of paint. While `selecting` is true,
 * `SinglePaintPicker` lets clicks on the canvas through without closing, so that the user can
 * click the source layer.
 */
function usePatternPickerProps({
  refs,
  field,
  index,
  paints,
  paint,
}: PatternTarget): ColorPickerProps['pattern'] {
  const ed = useEditor()
  const on = paint.type === 'PATTERN'
  // Null for other paints and for a pattern without a source, in which case no layer is read
  // below.
  const source = (on && paint.sourceNodeId) || null
  const previewUrl = useLayerPreviewUrl(ed, source)
  const [picking, setPicking] = usePatternSourcePick(ed, refs, field, index, paints)
  const [node] = useNodes(source ? [source] : [])
  // Stands after the hooks, which have to run for every type of paint.
  if (!on) return undefined
  return {
    previewUrl,
    source: node?.name ?? null,
    selecting: picking,
    // The same control starts choosing a source and stops it again.
    onSelectSource: () => setPicking(!picking),
  }
}
