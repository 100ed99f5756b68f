// Written by scripts/generate-schema.ts from schema/document. Change that file instead.
import { ByteBuffer } from './buffer.ts'
import { invalidEnum, invalidMessage, missing } from './codec-errors.ts'
import { emptyList, FieldPlaces, holdAnyNumber, namesOf, nodeWithId, numbersOf, plainObjects, roomOf, writeSorted } from './codec-parts.ts'
import { readKnownGuid, readRepeated } from './repeated.ts'
import type * as T from './types.generated.ts'

export const MessageType = { NODE_CHANGES: 1, 1: 'NODE_CHANGES', STYLE: 5, 5: 'STYLE' } as const
const MessageType_names = namesOf<T.MessageType>(MessageType)
const writeMessageType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NODE_CHANGES' ? 1 : v === 'STYLE' ? 5 : invalidEnum('MessageType', v))

export const NodePhase = { CREATED: 0, 0: 'CREATED', REMOVED: 1, 1: 'REMOVED' } as const
const NodePhase_names = namesOf<T.NodePhase>(NodePhase)
const writeNodePhase = (b: ByteBuffer, v: string) => b.writeUint(v === 'CREATED' ? 0 : v === 'REMOVED' ? 1 : invalidEnum('NodePhase', v))

export const EditorType = { DESIGN: 0, 0: 'DESIGN' } as const
const EditorType_names = namesOf<T.EditorType>(EditorType)
const writeEditorType = (b: ByteBuffer, v: string) => b.writeUint(v === 'DESIGN' ? 0 : invalidEnum('EditorType', v))

export const PasteAssetType = { NONE: 0, 0: 'NONE', FILL: 1, 1: 'FILL', STROKE: 2, 2: 'STROKE', EFFECT: 3, 3: 'EFFECT' } as const
const PasteAssetType_names = namesOf<T.PasteAssetType>(PasteAssetType)
const writePasteAssetType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'FILL' ? 1 : v === 'STROKE' ? 2 : v === 'EFFECT' ? 3 : invalidEnum('PasteAssetType', v))

export const SelectionRegionFocusType = { NONE: 0, 0: 'NONE' } as const
const SelectionRegionFocusType_names = namesOf<T.SelectionRegionFocusType>(SelectionRegionFocusType)
const writeSelectionRegionFocusType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : invalidEnum('SelectionRegionFocusType', v))

export const NodeType = { NONE: 0, 0: 'NONE', DOCUMENT: 1, 1: 'DOCUMENT', CANVAS: 2, 2: 'CANVAS', GROUP: 3, 3: 'GROUP', FRAME: 4,
  4: 'FRAME', BOOLEAN_OPERATION: 5, 5: 'BOOLEAN_OPERATION', VECTOR: 6, 6: 'VECTOR', STAR: 7, 7: 'STAR', LINE: 8,
  8: 'LINE', ELLIPSE: 9, 9: 'ELLIPSE', RECTANGLE: 10, 10: 'RECTANGLE', REGULAR_POLYGON: 11,
  11: 'REGULAR_POLYGON', ROUNDED_RECTANGLE: 12, 12: 'ROUNDED_RECTANGLE', TEXT: 13, 13: 'TEXT', SLICE: 14,
  14: 'SLICE', SYMBOL: 15, 15: 'SYMBOL', INSTANCE: 16, 16: 'INSTANCE', SECTION: 25, 25: 'SECTION', VARIABLE: 28,
  28: 'VARIABLE', VARIABLE_SET: 31, 31: 'VARIABLE_SET', VARIABLE_OVERRIDE: 35, 35: 'VARIABLE_OVERRIDE',
  TEXT_PATH: 41, 41: 'TEXT_PATH', BRUSH: 46, 46: 'BRUSH', TRANSFORM: 48, 48: 'TRANSFORM', KEYFRAME: 56,
  56: 'KEYFRAME', KEYFRAME_TRACK: 57, 57: 'KEYFRAME_TRACK', ANIMATION_PRESET_INSTANCE: 58,
  58: 'ANIMATION_PRESET_INSTANCE' } as const
const NodeType_names = namesOf<T.NodeType>(NodeType)
const NodeType_numbers = numbersOf(NodeType)
const writeNodeType = (b: ByteBuffer, v: string) => b.writeUint(NodeType_numbers.get(v) ?? invalidEnum('NodeType', v))

export const StrokeAlign = { INSIDE: 0, 0: 'INSIDE', CENTER: 1, 1: 'CENTER', OUTSIDE: 2, 2: 'OUTSIDE' } as const
const StrokeAlign_names = namesOf<T.StrokeAlign>(StrokeAlign)
const writeStrokeAlign = (b: ByteBuffer, v: string) => b.writeUint(v === 'INSIDE' ? 0 : v === 'CENTER' ? 1 : v === 'OUTSIDE' ? 2 : invalidEnum('StrokeAlign', v))

export const BlendMode = { PASS_THROUGH: 0, 0: 'PASS_THROUGH', NORMAL: 1, 1: 'NORMAL', MULTIPLY: 2, 2: 'MULTIPLY', SCREEN: 3, 3: 'SCREEN',
  OVERLAY: 4, 4: 'OVERLAY', DARKEN: 5, 5: 'DARKEN', LIGHTEN: 6, 6: 'LIGHTEN', COLOR_DODGE: 7, 7: 'COLOR_DODGE',
  COLOR_BURN: 8, 8: 'COLOR_BURN', HARD_LIGHT: 9, 9: 'HARD_LIGHT', SOFT_LIGHT: 10, 10: 'SOFT_LIGHT',
  DIFFERENCE: 11, 11: 'DIFFERENCE', EXCLUSION: 12, 12: 'EXCLUSION', HUE: 13, 13: 'HUE', SATURATION: 14,
  14: 'SATURATION', COLOR: 15, 15: 'COLOR', LUMINOSITY: 16, 16: 'LUMINOSITY' } as const
const BlendMode_names = namesOf<T.BlendMode>(BlendMode)
const BlendMode_numbers = numbersOf(BlendMode)
const writeBlendMode = (b: ByteBuffer, v: string) => b.writeUint(BlendMode_numbers.get(v) ?? invalidEnum('BlendMode', v))

export const StackMode = { NONE: 0, 0: 'NONE', HORIZONTAL: 1, 1: 'HORIZONTAL', VERTICAL: 2, 2: 'VERTICAL', GRID: 3, 3: 'GRID' } as const
const StackMode_names = namesOf<T.StackMode>(StackMode)
const writeStackMode = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'HORIZONTAL' ? 1 : v === 'VERTICAL' ? 2 : v === 'GRID' ? 3 : invalidEnum('StackMode', v))

export const StackSize = { FIXED: 0, 0: 'FIXED', RESIZE_TO_FIT: 1, 1: 'RESIZE_TO_FIT', RESIZE_TO_FIT_WITH_IMPLICIT_SIZE: 2,
  2: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' } as const
const StackSize_names = namesOf<T.StackSize>(StackSize)
const writeStackSize = (b: ByteBuffer, v: string) => b.writeUint(v === 'FIXED' ? 0 : v === 'RESIZE_TO_FIT' ? 1 : v === 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' ? 2 : invalidEnum('StackSize', v))

export const StackJustify = { MIN: 0, 0: 'MIN', CENTER: 1, 1: 'CENTER', MAX: 2, 2: 'MAX', SPACE_BETWEEN: 3, 3: 'SPACE_BETWEEN',
  SPACE_EVENLY_CSS: 4, 4: 'SPACE_EVENLY_CSS', SPACE_AROUND: 5, 5: 'SPACE_AROUND' } as const
const StackJustify_names = namesOf<T.StackJustify>(StackJustify)
const writeStackJustify = (b: ByteBuffer, v: string) => b.writeUint(v === 'MIN' ? 0 : v === 'CENTER' ? 1 : v === 'MAX' ? 2 : v === 'SPACE_BETWEEN' ? 3 : v === 'SPACE_EVENLY_CSS' ? 4 : v === 'SPACE_AROUND' ? 5 : invalidEnum('StackJustify', v))

export const StackAlign = { MIN: 0, 0: 'MIN', CENTER: 1, 1: 'CENTER', MAX: 2, 2: 'MAX', BASELINE: 3, 3: 'BASELINE' } as const
const StackAlign_names = namesOf<T.StackAlign>(StackAlign)
const writeStackAlign = (b: ByteBuffer, v: string) => b.writeUint(v === 'MIN' ? 0 : v === 'CENTER' ? 1 : v === 'MAX' ? 2 : v === 'BASELINE' ? 3 : invalidEnum('StackAlign', v))

export const StackCounterAlign = { AUTO: 0, 0: 'AUTO', STRETCH: 1, 1: 'STRETCH', MIN: 2, 2: 'MIN', CENTER: 3, 3: 'CENTER', MAX: 4, 4: 'MAX',
  BASELINE: 5, 5: 'BASELINE' } as const
const StackCounterAlign_names = namesOf<T.StackCounterAlign>(StackCounterAlign)
const writeStackCounterAlign = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'STRETCH' ? 1 : v === 'MIN' ? 2 : v === 'CENTER' ? 3 : v === 'MAX' ? 4 : v === 'BASELINE' ? 5 : invalidEnum('StackCounterAlign', v))

export const StackPositioning = { AUTO: 0, 0: 'AUTO', ABSOLUTE: 1, 1: 'ABSOLUTE' } as const
const StackPositioning_names = namesOf<T.StackPositioning>(StackPositioning)
const writeStackPositioning = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'ABSOLUTE' ? 1 : invalidEnum('StackPositioning', v))

export const ConstraintType = { MIN: 0, 0: 'MIN', CENTER: 1, 1: 'CENTER', MAX: 2, 2: 'MAX', STRETCH: 3, 3: 'STRETCH', SCALE: 4, 4: 'SCALE' } as const
const ConstraintType_names = namesOf<T.ConstraintType>(ConstraintType)
const writeConstraintType = (b: ByteBuffer, v: string) => b.writeUint(v === 'MIN' ? 0 : v === 'CENTER' ? 1 : v === 'MAX' ? 2 : v === 'STRETCH' ? 3 : v === 'SCALE' ? 4 : invalidEnum('ConstraintType', v))

export const TextAutoResize = { NONE: 0, 0: 'NONE', HEIGHT: 1, 1: 'HEIGHT', WIDTH_AND_HEIGHT: 2, 2: 'WIDTH_AND_HEIGHT' } as const
const TextAutoResize_names = namesOf<T.TextAutoResize>(TextAutoResize)
const writeTextAutoResize = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'HEIGHT' ? 1 : v === 'WIDTH_AND_HEIGHT' ? 2 : invalidEnum('TextAutoResize', v))

export const TextAlignHorizontal = { LEFT: 0, 0: 'LEFT', CENTER: 1, 1: 'CENTER', RIGHT: 2, 2: 'RIGHT', JUSTIFIED: 3, 3: 'JUSTIFIED' } as const
const TextAlignHorizontal_names = namesOf<T.TextAlignHorizontal>(TextAlignHorizontal)
const writeTextAlignHorizontal = (b: ByteBuffer, v: string) => b.writeUint(v === 'LEFT' ? 0 : v === 'CENTER' ? 1 : v === 'RIGHT' ? 2 : v === 'JUSTIFIED' ? 3 : invalidEnum('TextAlignHorizontal', v))

export const TextAlignVertical = { TOP: 0, 0: 'TOP', CENTER: 1, 1: 'CENTER', BOTTOM: 2, 2: 'BOTTOM' } as const
const TextAlignVertical_names = namesOf<T.TextAlignVertical>(TextAlignVertical)
const writeTextAlignVertical = (b: ByteBuffer, v: string) => b.writeUint(v === 'TOP' ? 0 : v === 'CENTER' ? 1 : v === 'BOTTOM' ? 2 : invalidEnum('TextAlignVertical', v))

export const StrokeCap = { NONE: 0, 0: 'NONE', ROUND: 1, 1: 'ROUND', SQUARE: 2, 2: 'SQUARE', ARROW: 3, 3: 'ARROW', TRIANGLE: 4,
  4: 'TRIANGLE', CIRCLE: 5, 5: 'CIRCLE', DIAMOND: 6, 6: 'DIAMOND', BAR: 7, 7: 'BAR' } as const
const StrokeCap_names = namesOf<T.StrokeCap>(StrokeCap)
const StrokeCap_numbers = numbersOf(StrokeCap)
const writeStrokeCap = (b: ByteBuffer, v: string) => b.writeUint(StrokeCap_numbers.get(v) ?? invalidEnum('StrokeCap', v))

export const StrokeJoin = { MITER: 0, 0: 'MITER', ROUND: 1, 1: 'ROUND', BEVEL: 2, 2: 'BEVEL' } as const
const StrokeJoin_names = namesOf<T.StrokeJoin>(StrokeJoin)
const writeStrokeJoin = (b: ByteBuffer, v: string) => b.writeUint(v === 'MITER' ? 0 : v === 'ROUND' ? 1 : v === 'BEVEL' ? 2 : invalidEnum('StrokeJoin', v))

export const MaskType = { ALPHA: 0, 0: 'ALPHA', OUTLINE: 1, 1: 'OUTLINE', LUMINANCE: 2, 2: 'LUMINANCE' } as const
const MaskType_names = namesOf<T.MaskType>(MaskType)
const writeMaskType = (b: ByteBuffer, v: string) => b.writeUint(v === 'ALPHA' ? 0 : v === 'OUTLINE' ? 1 : v === 'LUMINANCE' ? 2 : invalidEnum('MaskType', v))

export const BooleanOperation = { UNION: 0, 0: 'UNION', SUBTRACT: 1, 1: 'SUBTRACT', INTERSECT: 2, 2: 'INTERSECT', XOR: 3, 3: 'XOR' } as const
const BooleanOperation_names = namesOf<T.BooleanOperation>(BooleanOperation)
const writeBooleanOperation = (b: ByteBuffer, v: string) => b.writeUint(v === 'UNION' ? 0 : v === 'SUBTRACT' ? 1 : v === 'INTERSECT' ? 2 : v === 'XOR' ? 3 : invalidEnum('BooleanOperation', v))

export const VertexMirroring = { NONE: 0, 0: 'NONE', ANGLE: 1, 1: 'ANGLE', SYMMETRIC: 2, 2: 'SYMMETRIC' } as const
const VertexMirroring_names = namesOf<T.VertexMirroring>(VertexMirroring)
const writeVertexMirroring = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'ANGLE' ? 1 : v === 'SYMMETRIC' ? 2 : invalidEnum('VertexMirroring', v))

export const StackCounterAlignContent = { AUTO: 0, 0: 'AUTO', SPACE_BETWEEN: 1, 1: 'SPACE_BETWEEN' } as const
const StackCounterAlignContent_names = namesOf<T.StackCounterAlignContent>(StackCounterAlignContent)
const writeStackCounterAlignContent = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'SPACE_BETWEEN' ? 1 : invalidEnum('StackCounterAlignContent', v))

export const StackWrap = { NO_WRAP: 0, 0: 'NO_WRAP', WRAP: 1, 1: 'WRAP' } as const
const StackWrap_names = namesOf<T.StackWrap>(StackWrap)
const writeStackWrap = (b: ByteBuffer, v: string) => b.writeUint(v === 'NO_WRAP' ? 0 : v === 'WRAP' ? 1 : invalidEnum('StackWrap', v))

export const GridAutoTracks = { NONE: 0, 0: 'NONE', ROWS: 1, 1: 'ROWS' } as const
const GridAutoTracks_names = namesOf<T.GridAutoTracks>(GridAutoTracks)
const writeGridAutoTracks = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'ROWS' ? 1 : invalidEnum('GridAutoTracks', v))

export const TextTruncation = { NONE: 0, 0: 'NONE', ENDING: 1, 1: 'ENDING' } as const
const TextTruncation_names = namesOf<T.TextTruncation>(TextTruncation)
const writeTextTruncation = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'ENDING' ? 1 : invalidEnum('TextTruncation', v))

export const TextCase = { ORIGINAL: 0, 0: 'ORIGINAL', UPPER: 1, 1: 'UPPER', LOWER: 2, 2: 'LOWER', TITLE: 3, 3: 'TITLE', SMALL_CAPS: 4,
  4: 'SMALL_CAPS', SMALL_CAPS_FORCED: 5, 5: 'SMALL_CAPS_FORCED' } as const
const TextCase_names = namesOf<T.TextCase>(TextCase)
const writeTextCase = (b: ByteBuffer, v: string) => b.writeUint(v === 'ORIGINAL' ? 0 : v === 'UPPER' ? 1 : v === 'LOWER' ? 2 : v === 'TITLE' ? 3 : v === 'SMALL_CAPS' ? 4 : v === 'SMALL_CAPS_FORCED' ? 5 : invalidEnum('TextCase', v))

export const TextDecoration = { NONE: 0, 0: 'NONE', UNDERLINE: 1, 1: 'UNDERLINE', STRIKETHROUGH: 2, 2: 'STRIKETHROUGH' } as const
const TextDecoration_names = namesOf<T.TextDecoration>(TextDecoration)
const writeTextDecoration = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'UNDERLINE' ? 1 : v === 'STRIKETHROUGH' ? 2 : invalidEnum('TextDecoration', v))

export const TextDecorationStyle = { SOLID: 0, 0: 'SOLID', DOTTED: 1, 1: 'DOTTED', WAVY: 2, 2: 'WAVY' } as const
const TextDecorationStyle_names = namesOf<T.TextDecorationStyle>(TextDecorationStyle)
const writeTextDecorationStyle = (b: ByteBuffer, v: string) => b.writeUint(v === 'SOLID' ? 0 : v === 'DOTTED' ? 1 : v === 'WAVY' ? 2 : invalidEnum('TextDecorationStyle', v))

export const TextWrapStyle = { AUTO: 0, 0: 'AUTO', BALANCE: 1, 1: 'BALANCE', PRETTY: 2, 2: 'PRETTY' } as const
const TextWrapStyle_names = namesOf<T.TextWrapStyle>(TextWrapStyle)
const writeTextWrapStyle = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'BALANCE' ? 1 : v === 'PRETTY' ? 2 : invalidEnum('TextWrapStyle', v))

export const LeadingTrim = { NONE: 0, 0: 'NONE', CAP_HEIGHT: 1, 1: 'CAP_HEIGHT' } as const
const LeadingTrim_names = namesOf<T.LeadingTrim>(LeadingTrim)
const writeLeadingTrim = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'CAP_HEIGHT' ? 1 : invalidEnum('LeadingTrim', v))

export const FontVariantNumericFigure = { NORMAL: 0, 0: 'NORMAL', LINING: 1, 1: 'LINING', OLDSTYLE: 2, 2: 'OLDSTYLE' } as const
const FontVariantNumericFigure_names = namesOf<T.FontVariantNumericFigure>(FontVariantNumericFigure)
const writeFontVariantNumericFigure = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMAL' ? 0 : v === 'LINING' ? 1 : v === 'OLDSTYLE' ? 2 : invalidEnum('FontVariantNumericFigure', v))

export const FontVariantNumericSpacing = { NORMAL: 0, 0: 'NORMAL', PROPORTIONAL: 1, 1: 'PROPORTIONAL', TABULAR: 2, 2: 'TABULAR' } as const
const FontVariantNumericSpacing_names = namesOf<T.FontVariantNumericSpacing>(FontVariantNumericSpacing)
const writeFontVariantNumericSpacing = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMAL' ? 0 : v === 'PROPORTIONAL' ? 1 : v === 'TABULAR' ? 2 : invalidEnum('FontVariantNumericSpacing', v))

export const FontVariantNumericFraction = { NORMAL: 0, 0: 'NORMAL', DIAGONAL: 1, 1: 'DIAGONAL' } as const
const FontVariantNumericFraction_names = namesOf<T.FontVariantNumericFraction>(FontVariantNumericFraction)
const writeFontVariantNumericFraction = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMAL' ? 0 : v === 'DIAGONAL' ? 1 : invalidEnum('FontVariantNumericFraction', v))

export const BrushType = { NONE: 0, 0: 'NONE', STRETCH: 1, 1: 'STRETCH', SCATTER: 2, 2: 'SCATTER' } as const
const BrushType_names = namesOf<T.BrushType>(BrushType)
const writeBrushType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'STRETCH' ? 1 : v === 'SCATTER' ? 2 : invalidEnum('BrushType', v))

export const StyleType = { NONE: 0, 0: 'NONE', FILL: 1, 1: 'FILL', TEXT: 2, 2: 'TEXT', EFFECT: 3, 3: 'EFFECT', GRID: 4, 4: 'GRID',
  ANIMATION: 5, 5: 'ANIMATION' } as const
const StyleType_names = namesOf<T.StyleType>(StyleType)
const writeStyleType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'FILL' ? 1 : v === 'TEXT' ? 2 : v === 'EFFECT' ? 3 : v === 'GRID' ? 4 : v === 'ANIMATION' ? 5 : invalidEnum('StyleType', v))

export const VariableResolvedDataType = { FLOAT: 0, 0: 'FLOAT', BOOLEAN: 1, 1: 'BOOLEAN', STRING: 2, 2: 'STRING', COLOR: 3, 3: 'COLOR', EASING: 4,
  4: 'EASING', TIMING: 5, 5: 'TIMING', TEXT_DATA: 6, 6: 'TEXT_DATA', SYMBOL_ID: 7, 7: 'SYMBOL_ID',
  SLOT_CONTENT_ID: 8, 8: 'SLOT_CONTENT_ID' } as const
const VariableResolvedDataType_names = namesOf<T.VariableResolvedDataType>(VariableResolvedDataType)
const VariableResolvedDataType_numbers = numbersOf(VariableResolvedDataType)
const writeVariableResolvedDataType = (b: ByteBuffer, v: string) => b.writeUint(VariableResolvedDataType_numbers.get(v) ?? invalidEnum('VariableResolvedDataType', v))

export const VariableScope = { ALL_SCOPES: 0, 0: 'ALL_SCOPES', TEXT_CONTENT: 1, 1: 'TEXT_CONTENT', CORNER_RADIUS: 2, 2: 'CORNER_RADIUS',
  WIDTH_HEIGHT: 3, 3: 'WIDTH_HEIGHT', GAP: 4, 4: 'GAP', OPACITY: 5, 5: 'OPACITY', STROKE_FLOAT: 6,
  6: 'STROKE_FLOAT', EFFECT_FLOAT: 7, 7: 'EFFECT_FLOAT', EFFECT_COLOR: 8, 8: 'EFFECT_COLOR', FONT_FAMILY: 9,
  9: 'FONT_FAMILY', FONT_STYLE: 10, 10: 'FONT_STYLE', FONT_SIZE: 11, 11: 'FONT_SIZE', LINE_HEIGHT: 12,
  12: 'LINE_HEIGHT', LETTER_SPACING: 13, 13: 'LETTER_SPACING', PARAGRAPH_SPACING: 14, 14: 'PARAGRAPH_SPACING',
  PARAGRAPH_INDENT: 15, 15: 'PARAGRAPH_INDENT', TRANSFORM: 16, 16: 'TRANSFORM', FILL_COLOR: 17, 17: 'FILL_COLOR',
  FRAME_FILL_COLOR: 18, 18: 'FRAME_FILL_COLOR', SHAPE_FILL_COLOR: 19, 19: 'SHAPE_FILL_COLOR',
  TEXT_FILL_COLOR: 20, 20: 'TEXT_FILL_COLOR', STROKE_COLOR: 21, 21: 'STROKE_COLOR' } as const
const VariableScope_names = namesOf<T.VariableScope>(VariableScope)
const VariableScope_numbers = numbersOf(VariableScope)
const writeVariableScope = (b: ByteBuffer, v: string) => b.writeUint(VariableScope_numbers.get(v) ?? invalidEnum('VariableScope', v))

export const PrototypeCursor = { AUTO: 0, 0: 'AUTO', DEFAULT: 1, 1: 'DEFAULT', POINTER: 2, 2: 'POINTER', TEXT: 3, 3: 'TEXT', MOVE: 4, 4: 'MOVE',
  GRAB: 5, 5: 'GRAB', GRABBING: 6, 6: 'GRABBING', CROSSHAIR: 7, 7: 'CROSSHAIR', NOT_ALLOWED: 8, 8: 'NOT_ALLOWED',
  ZOOM_IN: 9, 9: 'ZOOM_IN', ZOOM_OUT: 10, 10: 'ZOOM_OUT', NONE: 11, 11: 'NONE' } as const
const PrototypeCursor_names = namesOf<T.PrototypeCursor>(PrototypeCursor)
const PrototypeCursor_numbers = numbersOf(PrototypeCursor)
const writePrototypeCursor = (b: ByteBuffer, v: string) => b.writeUint(PrototypeCursor_numbers.get(v) ?? invalidEnum('PrototypeCursor', v))

export const ScrollDirection = { NONE: 0, 0: 'NONE', HORIZONTAL: 1, 1: 'HORIZONTAL', VERTICAL: 2, 2: 'VERTICAL', BOTH: 3, 3: 'BOTH' } as const
const ScrollDirection_names = namesOf<T.ScrollDirection>(ScrollDirection)
const writeScrollDirection = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'HORIZONTAL' ? 1 : v === 'VERTICAL' ? 2 : v === 'BOTH' ? 3 : invalidEnum('ScrollDirection', v))

export const ScrollBehavior = { SCROLLS: 0, 0: 'SCROLLS', FIXED_WHEN_CHILD_OF_SCROLLING_FRAME: 1, 1: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
  STICKY: 2, 2: 'STICKY' } as const
const ScrollBehavior_names = namesOf<T.ScrollBehavior>(ScrollBehavior)
const writeScrollBehavior = (b: ByteBuffer, v: string) => b.writeUint(v === 'SCROLLS' ? 0 : v === 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' ? 1 : v === 'STICKY' ? 2 : invalidEnum('ScrollBehavior', v))

export const OverlayPositionType = { CENTER: 0, 0: 'CENTER', TOP_LEFT: 1, 1: 'TOP_LEFT', TOP_CENTER: 2, 2: 'TOP_CENTER', TOP_RIGHT: 3,
  3: 'TOP_RIGHT', BOTTOM_LEFT: 4, 4: 'BOTTOM_LEFT', BOTTOM_CENTER: 5, 5: 'BOTTOM_CENTER', BOTTOM_RIGHT: 6,
  6: 'BOTTOM_RIGHT', MANUAL: 7, 7: 'MANUAL' } as const
const OverlayPositionType_names = namesOf<T.OverlayPositionType>(OverlayPositionType)
const OverlayPositionType_numbers = numbersOf(OverlayPositionType)
const writeOverlayPositionType = (b: ByteBuffer, v: string) => b.writeUint(OverlayPositionType_numbers.get(v) ?? invalidEnum('OverlayPositionType', v))

export const OverlayBackgroundInteraction = { NONE: 0, 0: 'NONE', CLOSE_ON_CLICK_OUTSIDE: 1, 1: 'CLOSE_ON_CLICK_OUTSIDE' } as const
const OverlayBackgroundInteraction_names = namesOf<T.OverlayBackgroundInteraction>(OverlayBackgroundInteraction)
const writeOverlayBackgroundInteraction = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'CLOSE_ON_CLICK_OUTSIDE' ? 1 : invalidEnum('OverlayBackgroundInteraction', v))

export const OverlayEdgeBehavior = { AUTO: 0, 0: 'AUTO', CLIP: 1, 1: 'CLIP' } as const
const OverlayEdgeBehavior_names = namesOf<T.OverlayEdgeBehavior>(OverlayEdgeBehavior)
const writeOverlayEdgeBehavior = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'CLIP' ? 1 : invalidEnum('OverlayEdgeBehavior', v))

export const OverlayFitWindow = { NONE: 0, 0: 'NONE', WIDTH: 1, 1: 'WIDTH', HEIGHT: 2, 2: 'HEIGHT', BOTH: 3, 3: 'BOTH' } as const
const OverlayFitWindow_names = namesOf<T.OverlayFitWindow>(OverlayFitWindow)
const writeOverlayFitWindow = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'WIDTH' ? 1 : v === 'HEIGHT' ? 2 : v === 'BOTH' ? 3 : invalidEnum('OverlayFitWindow', v))

export const DocumentColorProfile = { SRGB: 0, 0: 'SRGB', DISPLAY_P3: 1, 1: 'DISPLAY_P3' } as const
const DocumentColorProfile_names = namesOf<T.DocumentColorProfile>(DocumentColorProfile)
const writeDocumentColorProfile = (b: ByteBuffer, v: string) => b.writeUint(v === 'SRGB' ? 0 : v === 'DISPLAY_P3' ? 1 : invalidEnum('DocumentColorProfile', v))

export const KeyframeOperation = { AUTO: 0, 0: 'AUTO', SET: 1, 1: 'SET', OFFSET: 2, 2: 'OFFSET', SCALE: 3, 3: 'SCALE' } as const
const KeyframeOperation_names = namesOf<T.KeyframeOperation>(KeyframeOperation)
const writeKeyframeOperation = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'SET' ? 1 : v === 'OFFSET' ? 2 : v === 'SCALE' ? 3 : invalidEnum('KeyframeOperation', v))

export const TrackLoopMode = { NONE: 0, 0: 'NONE', LOOP: 1, 1: 'LOOP', PING_PONG: 2, 2: 'PING_PONG' } as const
const TrackLoopMode_names = namesOf<T.TrackLoopMode>(TrackLoopMode)
const writeTrackLoopMode = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'LOOP' ? 1 : v === 'PING_PONG' ? 2 : invalidEnum('TrackLoopMode', v))

export const InterpolationColorSpace = { DEFAULT: 0, 0: 'DEFAULT', SRGB_LINEAR: 1, 1: 'SRGB_LINEAR', OKLAB: 2, 2: 'OKLAB', OKLCH: 3, 3: 'OKLCH', HSL: 4,
  4: 'HSL' } as const
const InterpolationColorSpace_names = namesOf<T.InterpolationColorSpace>(InterpolationColorSpace)
const writeInterpolationColorSpace = (b: ByteBuffer, v: string) => b.writeUint(v === 'DEFAULT' ? 0 : v === 'SRGB_LINEAR' ? 1 : v === 'OKLAB' ? 2 : v === 'OKLCH' ? 3 : v === 'HSL' ? 4 : invalidEnum('InterpolationColorSpace', v))

export const InterpolationHueMethod = { SHORTER: 0, 0: 'SHORTER', LONGER: 1, 1: 'LONGER', INCREASING: 2, 2: 'INCREASING', DECREASING: 3,
  3: 'DECREASING' } as const
const InterpolationHueMethod_names = namesOf<T.InterpolationHueMethod>(InterpolationHueMethod)
const writeInterpolationHueMethod = (b: ByteBuffer, v: string) => b.writeUint(v === 'SHORTER' ? 0 : v === 'LONGER' ? 1 : v === 'INCREASING' ? 2 : v === 'DECREASING' ? 3 : invalidEnum('InterpolationHueMethod', v))

export const NumberUnits = { RAW: 0, 0: 'RAW', PIXELS: 1, 1: 'PIXELS', PERCENT: 2, 2: 'PERCENT' } as const
const NumberUnits_names = namesOf<T.NumberUnits>(NumberUnits)
const writeNumberUnits = (b: ByteBuffer, v: string) => b.writeUint(v === 'RAW' ? 0 : v === 'PIXELS' ? 1 : v === 'PERCENT' ? 2 : invalidEnum('NumberUnits', v))

export const WindingRule = { NONZERO: 0, 0: 'NONZERO', EVENODD: 1, 1: 'EVENODD' } as const
const WindingRule_names = namesOf<T.WindingRule>(WindingRule)
const writeWindingRule = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONZERO' ? 0 : v === 'EVENODD' ? 1 : invalidEnum('WindingRule', v))

export const PaintType = { SOLID: 0, 0: 'SOLID', GRADIENT_LINEAR: 1, 1: 'GRADIENT_LINEAR', GRADIENT_RADIAL: 2, 2: 'GRADIENT_RADIAL',
  GRADIENT_ANGULAR: 3, 3: 'GRADIENT_ANGULAR', GRADIENT_DIAMOND: 4, 4: 'GRADIENT_DIAMOND', IMAGE: 5, 5: 'IMAGE',
  VIDEO: 6, 6: 'VIDEO', PATTERN: 7, 7: 'PATTERN', NOISE: 8, 8: 'NOISE', CUSTOM: 9, 9: 'CUSTOM' } as const
const PaintType_names = namesOf<T.PaintType>(PaintType)
const PaintType_numbers = numbersOf(PaintType)
const writePaintType = (b: ByteBuffer, v: string) => b.writeUint(PaintType_numbers.get(v) ?? invalidEnum('PaintType', v))

export const ImageScaleMode = { FILL: 0, 0: 'FILL', FIT: 1, 1: 'FIT', STRETCH: 2, 2: 'STRETCH', TILE: 3, 3: 'TILE' } as const
const ImageScaleMode_names = namesOf<T.ImageScaleMode>(ImageScaleMode)
const writeImageScaleMode = (b: ByteBuffer, v: string) => b.writeUint(v === 'FILL' ? 0 : v === 'FIT' ? 1 : v === 'STRETCH' ? 2 : v === 'TILE' ? 3 : invalidEnum('ImageScaleMode', v))

export const PatternTileType = { RECTANGULAR: 0, 0: 'RECTANGULAR', HORIZONTAL_HEXAGONAL: 1, 1: 'HORIZONTAL_HEXAGONAL', VERTICAL_HEXAGONAL: 2,
  2: 'VERTICAL_HEXAGONAL' } as const
const PatternTileType_names = namesOf<T.PatternTileType>(PatternTileType)
const writePatternTileType = (b: ByteBuffer, v: string) => b.writeUint(v === 'RECTANGULAR' ? 0 : v === 'HORIZONTAL_HEXAGONAL' ? 1 : v === 'VERTICAL_HEXAGONAL' ? 2 : invalidEnum('PatternTileType', v))

export const PatternAlignment = { START: 0, 0: 'START', CENTER: 1, 1: 'CENTER', END: 2, 2: 'END' } as const
const PatternAlignment_names = namesOf<T.PatternAlignment>(PatternAlignment)
const writePatternAlignment = (b: ByteBuffer, v: string) => b.writeUint(v === 'START' ? 0 : v === 'CENTER' ? 1 : v === 'END' ? 2 : invalidEnum('PatternAlignment', v))

export const NoiseType = { MONOTONE: 0, 0: 'MONOTONE', DUOTONE: 1, 1: 'DUOTONE', MULTITONE: 2, 2: 'MULTITONE' } as const
const NoiseType_names = namesOf<T.NoiseType>(NoiseType)
const writeNoiseType = (b: ByteBuffer, v: string) => b.writeUint(v === 'MONOTONE' ? 0 : v === 'DUOTONE' ? 1 : v === 'MULTITONE' ? 2 : invalidEnum('NoiseType', v))

export const EffectType = { DROP_SHADOW: 0, 0: 'DROP_SHADOW', INNER_SHADOW: 1, 1: 'INNER_SHADOW', FOREGROUND_BLUR: 2, 2: 'FOREGROUND_BLUR',
  BACKGROUND_BLUR: 3, 3: 'BACKGROUND_BLUR', NOISE: 4, 4: 'NOISE', GRAIN: 5, 5: 'GRAIN', GLASS: 6, 6: 'GLASS',
  CUSTOM: 7, 7: 'CUSTOM' } as const
const EffectType_names = namesOf<T.EffectType>(EffectType)
const EffectType_numbers = numbersOf(EffectType)
const writeEffectType = (b: ByteBuffer, v: string) => b.writeUint(EffectType_numbers.get(v) ?? invalidEnum('EffectType', v))

export const BlurOpType = { NORMAL: 0, 0: 'NORMAL', PROGRESSIVE: 1, 1: 'PROGRESSIVE' } as const
const BlurOpType_names = namesOf<T.BlurOpType>(BlurOpType)
const writeBlurOpType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMAL' ? 0 : v === 'PROGRESSIVE' ? 1 : invalidEnum('BlurOpType', v))

export const ColorSpace = { SRGB: 0, 0: 'SRGB', DISPLAY_P3: 1, 1: 'DISPLAY_P3' } as const
const ColorSpace_names = namesOf<T.ColorSpace>(ColorSpace)
const writeColorSpace = (b: ByteBuffer, v: string) => b.writeUint(v === 'SRGB' ? 0 : v === 'DISPLAY_P3' ? 1 : invalidEnum('ColorSpace', v))

export const LayoutGridType = { STRETCH: 0, 0: 'STRETCH', MIN: 1, 1: 'MIN', CENTER: 2, 2: 'CENTER', MAX: 3, 3: 'MAX' } as const
const LayoutGridType_names = namesOf<T.LayoutGridType>(LayoutGridType)
const writeLayoutGridType = (b: ByteBuffer, v: string) => b.writeUint(v === 'STRETCH' ? 0 : v === 'MIN' ? 1 : v === 'CENTER' ? 2 : v === 'MAX' ? 3 : invalidEnum('LayoutGridType', v))

export const Axis = { X: 0, 0: 'X', Y: 1, 1: 'Y' } as const
const Axis_names = namesOf<T.Axis>(Axis)
const writeAxis = (b: ByteBuffer, v: string) => b.writeUint(v === 'X' ? 0 : v === 'Y' ? 1 : invalidEnum('Axis', v))

export const LayoutGridPattern = { STRIPES: 0, 0: 'STRIPES', GRID: 1, 1: 'GRID' } as const
const LayoutGridPattern_names = namesOf<T.LayoutGridPattern>(LayoutGridPattern)
const writeLayoutGridPattern = (b: ByteBuffer, v: string) => b.writeUint(v === 'STRIPES' ? 0 : v === 'GRID' ? 1 : invalidEnum('LayoutGridPattern', v))

export const ExportConstraintType = { CONTENT_SCALE: 0, 0: 'CONTENT_SCALE', CONTENT_WIDTH: 1, 1: 'CONTENT_WIDTH', CONTENT_HEIGHT: 2,
  2: 'CONTENT_HEIGHT' } as const
const ExportConstraintType_names = namesOf<T.ExportConstraintType>(ExportConstraintType)
const writeExportConstraintType = (b: ByteBuffer, v: string) => b.writeUint(v === 'CONTENT_SCALE' ? 0 : v === 'CONTENT_WIDTH' ? 1 : v === 'CONTENT_HEIGHT' ? 2 : invalidEnum('ExportConstraintType', v))

export const ImageType = { PNG: 0, 0: 'PNG', JPEG: 1, 1: 'JPEG', SVG: 2, 2: 'SVG', PDF: 3, 3: 'PDF', MP4: 4, 4: 'MP4', WEBM: 5, 5: 'WEBM',
  GIF: 6, 6: 'GIF', LOTTIE: 7, 7: 'LOTTIE', DOTLOTTIE: 8, 8: 'DOTLOTTIE' } as const
const ImageType_names = namesOf<T.ImageType>(ImageType)
const ImageType_numbers = numbersOf(ImageType)
const writeImageType = (b: ByteBuffer, v: string) => b.writeUint(ImageType_numbers.get(v) ?? invalidEnum('ImageType', v))

export const ExportSVGIDMode = { IF_NEEDED: 0, 0: 'IF_NEEDED', ALWAYS: 1, 1: 'ALWAYS' } as const
const ExportSVGIDMode_names = namesOf<T.ExportSVGIDMode>(ExportSVGIDMode)
const writeExportSVGIDMode = (b: ByteBuffer, v: string) => b.writeUint(v === 'IF_NEEDED' ? 0 : v === 'ALWAYS' ? 1 : invalidEnum('ExportSVGIDMode', v))

export const ExportColorProfile = { DOCUMENT: 0, 0: 'DOCUMENT', SRGB: 1, 1: 'SRGB', DISPLAY_P3_V4: 2, 2: 'DISPLAY_P3_V4' } as const
const ExportColorProfile_names = namesOf<T.ExportColorProfile>(ExportColorProfile)
const writeExportColorProfile = (b: ByteBuffer, v: string) => b.writeUint(v === 'DOCUMENT' ? 0 : v === 'SRGB' ? 1 : v === 'DISPLAY_P3_V4' ? 2 : invalidEnum('ExportColorProfile', v))

export const ExportBackgroundType = { DEFAULT: 0, 0: 'DEFAULT' } as const
const ExportBackgroundType_names = namesOf<T.ExportBackgroundType>(ExportBackgroundType)
const writeExportBackgroundType = (b: ByteBuffer, v: string) => b.writeUint(v === 'DEFAULT' ? 0 : invalidEnum('ExportBackgroundType', v))

export const LineType = { PLAIN: 0, 0: 'PLAIN', UNORDERED_LIST: 1, 1: 'UNORDERED_LIST', ORDERED_LIST: 2, 2: 'ORDERED_LIST' } as const
const LineType_names = namesOf<T.LineType>(LineType)
const writeLineType = (b: ByteBuffer, v: string) => b.writeUint(v === 'PLAIN' ? 0 : v === 'UNORDERED_LIST' ? 1 : v === 'ORDERED_LIST' ? 2 : invalidEnum('LineType', v))

export const Directionality = { LTR: 0, 0: 'LTR', RTL: 1, 1: 'RTL' } as const
const Directionality_names = namesOf<T.Directionality>(Directionality)
const writeDirectionality = (b: ByteBuffer, v: string) => b.writeUint(v === 'LTR' ? 0 : v === 'RTL' ? 1 : invalidEnum('Directionality', v))

export const DirectionalityIntent = { AUTO: 0, 0: 'AUTO', LTR: 1, 1: 'LTR', RTL: 2, 2: 'RTL' } as const
const DirectionalityIntent_names = namesOf<T.DirectionalityIntent>(DirectionalityIntent)
const writeDirectionalityIntent = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'LTR' ? 1 : v === 'RTL' ? 2 : invalidEnum('DirectionalityIntent', v))

export const SourceDirectionality = { AUTO: 0, 0: 'AUTO', LTR: 1, 1: 'LTR', RTL: 2, 2: 'RTL' } as const
const SourceDirectionality_names = namesOf<T.SourceDirectionality>(SourceDirectionality)
const writeSourceDirectionality = (b: ByteBuffer, v: string) => b.writeUint(v === 'AUTO' ? 0 : v === 'LTR' ? 1 : v === 'RTL' ? 2 : invalidEnum('SourceDirectionality', v))

export const FontStyle = { NORMAL: 0, 0: 'NORMAL', ITALIC: 1, 1: 'ITALIC' } as const
const FontStyle_names = namesOf<T.FontStyle>(FontStyle)
const writeFontStyle = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMAL' ? 0 : v === 'ITALIC' ? 1 : invalidEnum('FontStyle', v))

export const InteractionType = { ON_CLICK: 0, 0: 'ON_CLICK', ON_HOVER: 1, 1: 'ON_HOVER', ON_PRESS: 2, 2: 'ON_PRESS', DRAG: 3, 3: 'DRAG',
  AFTER_TIMEOUT: 4, 4: 'AFTER_TIMEOUT', MOUSE_ENTER: 5, 5: 'MOUSE_ENTER', MOUSE_LEAVE: 6, 6: 'MOUSE_LEAVE',
  MOUSE_DOWN: 7, 7: 'MOUSE_DOWN', MOUSE_UP: 8, 8: 'MOUSE_UP', ON_KEY_DOWN: 9, 9: 'ON_KEY_DOWN', ON_MEDIA_HIT: 10,
  10: 'ON_MEDIA_HIT', ON_MEDIA_END: 11, 11: 'ON_MEDIA_END', MOUSE_IN: 12, 12: 'MOUSE_IN', MOUSE_OUT: 13,
  13: 'MOUSE_OUT', NONE: 14, 14: 'NONE', ON_DOUBLE_CLICK: 15, 15: 'ON_DOUBLE_CLICK' } as const
const InteractionType_names = namesOf<T.InteractionType>(InteractionType)
const InteractionType_numbers = numbersOf(InteractionType)
const writeInteractionType = (b: ByteBuffer, v: string) => b.writeUint(InteractionType_numbers.get(v) ?? invalidEnum('InteractionType', v))

export const TriggerDevice = { KEYBOARD: 0, 0: 'KEYBOARD', UNKNOWN_CONTROLLER: 1, 1: 'UNKNOWN_CONTROLLER', XBOX_ONE: 2, 2: 'XBOX_ONE', PS4: 3,
  3: 'PS4', SWITCH_PRO: 4, 4: 'SWITCH_PRO' } as const
const TriggerDevice_names = namesOf<T.TriggerDevice>(TriggerDevice)
const writeTriggerDevice = (b: ByteBuffer, v: string) => b.writeUint(v === 'KEYBOARD' ? 0 : v === 'UNKNOWN_CONTROLLER' ? 1 : v === 'XBOX_ONE' ? 2 : v === 'PS4' ? 3 : v === 'SWITCH_PRO' ? 4 : invalidEnum('TriggerDevice', v))

export const TransitionType = { INSTANT_TRANSITION: 0, 0: 'INSTANT_TRANSITION', DISSOLVE: 1, 1: 'DISSOLVE', FADE: 2, 2: 'FADE',
  SMART_ANIMATE: 3, 3: 'SMART_ANIMATE', MAGIC_MOVE: 4, 4: 'MAGIC_MOVE', SCROLL_ANIMATE: 5, 5: 'SCROLL_ANIMATE',
  MOVE_FROM_LEFT: 6, 6: 'MOVE_FROM_LEFT', MOVE_FROM_RIGHT: 7, 7: 'MOVE_FROM_RIGHT', MOVE_FROM_TOP: 8,
  8: 'MOVE_FROM_TOP', MOVE_FROM_BOTTOM: 9, 9: 'MOVE_FROM_BOTTOM', PUSH_FROM_LEFT: 10, 10: 'PUSH_FROM_LEFT',
  PUSH_FROM_RIGHT: 11, 11: 'PUSH_FROM_RIGHT', PUSH_FROM_TOP: 12, 12: 'PUSH_FROM_TOP', PUSH_FROM_BOTTOM: 13,
  13: 'PUSH_FROM_BOTTOM', SLIDE_FROM_LEFT: 14, 14: 'SLIDE_FROM_LEFT', SLIDE_FROM_RIGHT: 15,
  15: 'SLIDE_FROM_RIGHT', SLIDE_FROM_TOP: 16, 16: 'SLIDE_FROM_TOP', SLIDE_FROM_BOTTOM: 17,
  17: 'SLIDE_FROM_BOTTOM', MOVE_OUT_TO_LEFT: 18, 18: 'MOVE_OUT_TO_LEFT', MOVE_OUT_TO_RIGHT: 19,
  19: 'MOVE_OUT_TO_RIGHT', MOVE_OUT_TO_TOP: 20, 20: 'MOVE_OUT_TO_TOP', MOVE_OUT_TO_BOTTOM: 21,
  21: 'MOVE_OUT_TO_BOTTOM', SLIDE_OUT_TO_LEFT: 22, 22: 'SLIDE_OUT_TO_LEFT', SLIDE_OUT_TO_RIGHT: 23,
  23: 'SLIDE_OUT_TO_RIGHT', SLIDE_OUT_TO_TOP: 24, 24: 'SLIDE_OUT_TO_TOP', SLIDE_OUT_TO_BOTTOM: 25,
  25: 'SLIDE_OUT_TO_BOTTOM' } as const
const TransitionType_names = namesOf<T.TransitionType>(TransitionType)
const TransitionType_numbers = numbersOf(TransitionType)
const writeTransitionType = (b: ByteBuffer, v: string) => b.writeUint(TransitionType_numbers.get(v) ?? invalidEnum('TransitionType', v))

export const EasingType = { IN_CUBIC: 0, 0: 'IN_CUBIC', LINEAR: 1, 1: 'LINEAR', OUT_CUBIC: 2, 2: 'OUT_CUBIC', INOUT_CUBIC: 3,
  3: 'INOUT_CUBIC', IN_BACK_CUBIC: 4, 4: 'IN_BACK_CUBIC', OUT_BACK_CUBIC: 5, 5: 'OUT_BACK_CUBIC',
  INOUT_BACK_CUBIC: 6, 6: 'INOUT_BACK_CUBIC', HOLD: 7, 7: 'HOLD', GENTLE_SPRING: 8, 8: 'GENTLE_SPRING',
  SPRING_PRESET_ONE: 9, 9: 'SPRING_PRESET_ONE', SPRING_PRESET_TWO: 10, 10: 'SPRING_PRESET_TWO',
  SPRING_PRESET_THREE: 11, 11: 'SPRING_PRESET_THREE', CUSTOM_CUBIC: 12, 12: 'CUSTOM_CUBIC', CUSTOM_SPRING: 13,
  13: 'CUSTOM_SPRING', SPRING: 14, 14: 'SPRING', EASE_IN: 15, 15: 'EASE_IN' } as const
const EasingType_names = namesOf<T.EasingType>(EasingType)
const EasingType_numbers = numbersOf(EasingType)
const writeEasingType = (b: ByteBuffer, v: string) => b.writeUint(EasingType_numbers.get(v) ?? invalidEnum('EasingType', v))

export const ConnectionType = { NONE: 0, 0: 'NONE', INTERNAL_NODE: 1, 1: 'INTERNAL_NODE', URL: 2, 2: 'URL', BACK: 3, 3: 'BACK', CLOSE: 4,
  4: 'CLOSE', SET_VARIABLE: 5, 5: 'SET_VARIABLE', SET_VARIABLE_MODE: 6, 6: 'SET_VARIABLE_MODE', CONDITIONAL: 7,
  7: 'CONDITIONAL', UPDATE_MEDIA_RUNTIME: 8, 8: 'UPDATE_MEDIA_RUNTIME' } as const
const ConnectionType_names = namesOf<T.ConnectionType>(ConnectionType)
const ConnectionType_numbers = numbersOf(ConnectionType)
const writeConnectionType = (b: ByteBuffer, v: string) => b.writeUint(ConnectionType_numbers.get(v) ?? invalidEnum('ConnectionType', v))

export const NavigationType = { NAVIGATE: 0, 0: 'NAVIGATE', OVERLAY: 1, 1: 'OVERLAY', SWAP: 2, 2: 'SWAP', SWAP_STATE: 3, 3: 'SWAP_STATE',
  SCROLL_TO: 4, 4: 'SCROLL_TO' } as const
const NavigationType_names = namesOf<T.NavigationType>(NavigationType)
const writeNavigationType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NAVIGATE' ? 0 : v === 'OVERLAY' ? 1 : v === 'SWAP' ? 2 : v === 'SWAP_STATE' ? 3 : v === 'SCROLL_TO' ? 4 : invalidEnum('NavigationType', v))

export const MediaAction = { PLAY: 0, 0: 'PLAY', PAUSE: 1, 1: 'PAUSE', TOGGLE_PLAY_PAUSE: 2, 2: 'TOGGLE_PLAY_PAUSE', MUTE: 3, 3: 'MUTE',
  UNMUTE: 4, 4: 'UNMUTE', TOGGLE_MUTE_UNMUTE: 5, 5: 'TOGGLE_MUTE_UNMUTE', SKIP_FORWARD: 6, 6: 'SKIP_FORWARD',
  SKIP_BACKWARD: 7, 7: 'SKIP_BACKWARD', SKIP_TO: 8, 8: 'SKIP_TO' } as const
const MediaAction_names = namesOf<T.MediaAction>(MediaAction)
const MediaAction_numbers = numbersOf(MediaAction)
const writeMediaAction = (b: ByteBuffer, v: string) => b.writeUint(MediaAction_numbers.get(v) ?? invalidEnum('MediaAction', v))

export const AnimationTimelineAction = { PLAY: 0, 0: 'PLAY', PAUSE: 1, 1: 'PAUSE', SKIP_TO: 2, 2: 'SKIP_TO' } as const
const AnimationTimelineAction_names = namesOf<T.AnimationTimelineAction>(AnimationTimelineAction)
const writeAnimationTimelineAction = (b: ByteBuffer, v: string) => b.writeUint(v === 'PLAY' ? 0 : v === 'PAUSE' ? 1 : v === 'SKIP_TO' ? 2 : invalidEnum('AnimationTimelineAction', v))

export const OverlayBackgroundType = { NONE: 0, 0: 'NONE', SOLID_COLOR: 1, 1: 'SOLID_COLOR' } as const
const OverlayBackgroundType_names = namesOf<T.OverlayBackgroundType>(OverlayBackgroundType)
const writeOverlayBackgroundType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'SOLID_COLOR' ? 1 : invalidEnum('OverlayBackgroundType', v))

export const PrototypeDeviceType = { NONE: 0, 0: 'NONE', PRESET: 1, 1: 'PRESET', CUSTOM: 2, 2: 'CUSTOM', PRESENTATION: 3, 3: 'PRESENTATION' } as const
const PrototypeDeviceType_names = namesOf<T.PrototypeDeviceType>(PrototypeDeviceType)
const writePrototypeDeviceType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'PRESET' ? 1 : v === 'CUSTOM' ? 2 : v === 'PRESENTATION' ? 3 : invalidEnum('PrototypeDeviceType', v))

export const DeviceRotation = { NONE: 0, 0: 'NONE', CCW_90: 1, 1: 'CCW_90' } as const
const DeviceRotation_names = namesOf<T.DeviceRotation>(DeviceRotation)
const writeDeviceRotation = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'CCW_90' ? 1 : invalidEnum('DeviceRotation', v))

export const PrototypeTextInputType = { TEXT: 0, 0: 'TEXT', MULTI_LINE: 1, 1: 'MULTI_LINE', NUMBER: 2, 2: 'NUMBER', EMAIL: 3, 3: 'EMAIL', PASSWORD: 4,
  4: 'PASSWORD' } as const
const PrototypeTextInputType_names = namesOf<T.PrototypeTextInputType>(PrototypeTextInputType)
const writePrototypeTextInputType = (b: ByteBuffer, v: string) => b.writeUint(v === 'TEXT' ? 0 : v === 'MULTI_LINE' ? 1 : v === 'NUMBER' ? 2 : v === 'EMAIL' ? 3 : v === 'PASSWORD' ? 4 : invalidEnum('PrototypeTextInputType', v))

export const GridTrackSizingType = { HUG: 0, 0: 'HUG', FIXED: 1, 1: 'FIXED', FLEX: 2, 2: 'FLEX' } as const
const GridTrackSizingType_names = namesOf<T.GridTrackSizingType>(GridTrackSizingType)
const writeGridTrackSizingType = (b: ByteBuffer, v: string) => b.writeUint(v === 'HUG' ? 0 : v === 'FIXED' ? 1 : v === 'FLEX' ? 2 : invalidEnum('GridTrackSizingType', v))

export const VariableDataType = { FLOAT: 0, 0: 'FLOAT', BOOLEAN: 1, 1: 'BOOLEAN', STRING: 2, 2: 'STRING', COLOR: 3, 3: 'COLOR', ALIAS: 4,
  4: 'ALIAS', EXPRESSION: 5, 5: 'EXPRESSION', SYMBOL_ID: 6, 6: 'SYMBOL_ID', FONT_STYLE: 7, 7: 'FONT_STYLE',
  TEXT_DATA: 8, 8: 'TEXT_DATA', PROP_REF: 9, 9: 'PROP_REF', EASING: 10, 10: 'EASING', TIMING: 11, 11: 'TIMING',
  MAP: 12, 12: 'MAP', SLOT_CONTENT_ID: 13, 13: 'SLOT_CONTENT_ID', KEYFRAME_TRACK_ID: 14, 14: 'KEYFRAME_TRACK_ID',
  KEYFRAME_TRACK_PARAMETER: 15, 15: 'KEYFRAME_TRACK_PARAMETER' } as const
const VariableDataType_names = namesOf<T.VariableDataType>(VariableDataType)
const VariableDataType_numbers = numbersOf(VariableDataType)
const writeVariableDataType = (b: ByteBuffer, v: string) => b.writeUint(VariableDataType_numbers.get(v) ?? invalidEnum('VariableDataType', v))

export const ExpressionFunction = { IS_TRUTHY: 0, 0: 'IS_TRUTHY', NOT: 1, 1: 'NOT', AND: 2, 2: 'AND', OR: 3, 3: 'OR', NEGATE: 4, 4: 'NEGATE',
  VAR_MODE_LOOKUP: 5, 5: 'VAR_MODE_LOOKUP', STRINGIFY: 6, 6: 'STRINGIFY', TERNARY: 7, 7: 'TERNARY', ADD: 8,
  8: 'ADD', SUBTRACT: 9, 9: 'SUBTRACT', MULTIPLY: 10, 10: 'MULTIPLY', DIVIDE: 11, 11: 'DIVIDE', EQUAL: 12,
  12: 'EQUAL', NOT_EQUAL: 13, 13: 'NOT_EQUAL', LESS: 14, 14: 'LESS', LESS_OR_EQUAL: 15, 15: 'LESS_OR_EQUAL',
  GREATER: 16, 16: 'GREATER', GREATER_OR_EQUAL: 17, 17: 'GREATER_OR_EQUAL' } as const
const ExpressionFunction_names = namesOf<T.ExpressionFunction>(ExpressionFunction)
const ExpressionFunction_numbers = numbersOf(ExpressionFunction)
const writeExpressionFunction = (b: ByteBuffer, v: string) => b.writeUint(ExpressionFunction_numbers.get(v) ?? invalidEnum('ExpressionFunction', v))

export const VariableField = { MISSING: 0, 0: 'MISSING', CORNER_RADIUS: 1, 1: 'CORNER_RADIUS', PARAGRAPH_SPACING: 2, 2: 'PARAGRAPH_SPACING',
  PARAGRAPH_INDENT: 3, 3: 'PARAGRAPH_INDENT', STROKE_WEIGHT: 4, 4: 'STROKE_WEIGHT', STACK_SPACING: 5,
  5: 'STACK_SPACING', STACK_PADDING_LEFT: 6, 6: 'STACK_PADDING_LEFT', STACK_PADDING_TOP: 7,
  7: 'STACK_PADDING_TOP', STACK_PADDING_RIGHT: 8, 8: 'STACK_PADDING_RIGHT', STACK_PADDING_BOTTOM: 9,
  9: 'STACK_PADDING_BOTTOM', VISIBLE: 10, 10: 'VISIBLE', TEXT_DATA: 11, 11: 'TEXT_DATA', WIDTH: 12, 12: 'WIDTH',
  HEIGHT: 13, 13: 'HEIGHT', RECTANGLE_TOP_LEFT_CORNER_RADIUS: 14, 14: 'RECTANGLE_TOP_LEFT_CORNER_RADIUS',
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: 15, 15: 'RECTANGLE_TOP_RIGHT_CORNER_RADIUS',
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: 16, 16: 'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS',
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: 17, 17: 'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS', BORDER_TOP_WEIGHT: 18,
  18: 'BORDER_TOP_WEIGHT', BORDER_BOTTOM_WEIGHT: 19, 19: 'BORDER_BOTTOM_WEIGHT', BORDER_LEFT_WEIGHT: 20,
  20: 'BORDER_LEFT_WEIGHT', BORDER_RIGHT_WEIGHT: 21, 21: 'BORDER_RIGHT_WEIGHT', VARIANT_PROPERTIES: 22,
  22: 'VARIANT_PROPERTIES', STACK_COUNTER_SPACING: 23, 23: 'STACK_COUNTER_SPACING', MIN_WIDTH: 24,
  24: 'MIN_WIDTH', MAX_WIDTH: 25, 25: 'MAX_WIDTH', MIN_HEIGHT: 26, 26: 'MIN_HEIGHT', MAX_HEIGHT: 27,
  27: 'MAX_HEIGHT', FONT_FAMILY: 28, 28: 'FONT_FAMILY', FONT_STYLE: 29, 29: 'FONT_STYLE', FONT_VARIATIONS: 30,
  30: 'FONT_VARIATIONS', OPACITY: 31, 31: 'OPACITY', FONT_SIZE: 32, 32: 'FONT_SIZE', LETTER_SPACING: 34,
  34: 'LETTER_SPACING', LINE_HEIGHT: 36, 36: 'LINE_HEIGHT', OVERRIDDEN_SYMBOL_ID: 37, 37: 'OVERRIDDEN_SYMBOL_ID',
  HYPERLINK: 38, 38: 'HYPERLINK', SLOT_CONTENT_ID: 40, 40: 'SLOT_CONTENT_ID', GRID_ROW_GAP: 41,
  41: 'GRID_ROW_GAP', GRID_COLUMN_GAP: 42, 42: 'GRID_COLUMN_GAP', X_POSITION: 43, 43: 'X_POSITION',
  Y_POSITION: 44, 44: 'Y_POSITION', ROTATION: 45, 45: 'ROTATION', MOTION_TRANSLATION_X: 46,
  46: 'MOTION_TRANSLATION_X', MOTION_TRANSLATION_Y: 47, 47: 'MOTION_TRANSLATION_Y', MOTION_ROTATION: 48,
  48: 'MOTION_ROTATION', MOTION_SCALE_X: 49, 49: 'MOTION_SCALE_X', MOTION_SCALE_Y: 50, 50: 'MOTION_SCALE_Y',
  MOTION_SHEAR: 51, 51: 'MOTION_SHEAR', SCROLL_OFFSET_X: 52, 52: 'SCROLL_OFFSET_X', SCROLL_OFFSET_Y: 53,
  53: 'SCROLL_OFFSET_Y', PATH_TRIM_START: 54, 54: 'PATH_TRIM_START', PATH_TRIM_END: 55, 55: 'PATH_TRIM_END',
  DISSOLVE_PROGRESS: 56, 56: 'DISSOLVE_PROGRESS', EASING_DATA: 57, 57: 'EASING_DATA', MEDIA_CURRENT_TIME: 58,
  58: 'MEDIA_CURRENT_TIME', TRANSFORM_3D_PERSPECTIVE: 59, 59: 'TRANSFORM_3D_PERSPECTIVE',
  TRANSFORM_3D_TRANSLATION_Z: 60, 60: 'TRANSFORM_3D_TRANSLATION_Z', TRANSFORM_3D_ROTATION_X: 61,
  61: 'TRANSFORM_3D_ROTATION_X', TRANSFORM_3D_ROTATION_Y: 62, 62: 'TRANSFORM_3D_ROTATION_Y',
  TRANSFORM_3D_ROTATION_Z: 63, 63: 'TRANSFORM_3D_ROTATION_Z', POLYGON_COUNT: 64, 64: 'POLYGON_COUNT',
  ARC_DATA_STARTING_ANGLE: 65, 65: 'ARC_DATA_STARTING_ANGLE', ARC_DATA_ENDING_ANGLE: 66,
  66: 'ARC_DATA_ENDING_ANGLE', ARC_DATA_INNER_RADIUS: 67, 67: 'ARC_DATA_INNER_RADIUS', KEYFRAME_VALUE: 68,
  68: 'KEYFRAME_VALUE', MOTION_TRANSLATION_XY: 69, 69: 'MOTION_TRANSLATION_XY', MOTION_SCALE_XY: 70,
  70: 'MOTION_SCALE_XY', SCENE_3D_PERSPECTIVE: 71, 71: 'SCENE_3D_PERSPECTIVE', STAR_INNER_SCALE: 72,
  72: 'STAR_INNER_SCALE', MOTION_TRANSFORM_ORIGIN_XY: 73, 73: 'MOTION_TRANSFORM_ORIGIN_XY',
  MOTION_TRANSFORM_ORIGIN_X: 74, 74: 'MOTION_TRANSFORM_ORIGIN_X', MOTION_TRANSFORM_ORIGIN_Y: 75,
  75: 'MOTION_TRANSFORM_ORIGIN_Y', TEXT_ELEMENT_DELAY: 76, 76: 'TEXT_ELEMENT_DELAY' } as const
const VariableField_names = namesOf<T.VariableField>(VariableField)
const VariableField_numbers = numbersOf(VariableField)
const writeVariableField = (b: ByteBuffer, v: string) => b.writeUint(VariableField_numbers.get(v) ?? invalidEnum('VariableField', v))

export const SpringType = { NORMALIZED: 0, 0: 'NORMALIZED' } as const
const SpringType_names = namesOf<T.SpringType>(SpringType)
const writeSpringType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NORMALIZED' ? 0 : invalidEnum('SpringType', v))

export const KeyframeValueType = { FLOAT: 0, 0: 'FLOAT', COLOR: 1, 1: 'COLOR', TEXT_DATA: 2, 2: 'TEXT_DATA', VECTOR: 3, 3: 'VECTOR', BOOLEAN: 4,
  4: 'BOOLEAN', CIRCLE: 5, 5: 'CIRCLE', LINE: 6, 6: 'LINE', CIRCLE_POINT: 7, 7: 'CIRCLE_POINT', COLOR_POINT: 8,
  8: 'COLOR_POINT', GRADIENT_PARAMETER: 9, 9: 'GRADIENT_PARAMETER', PAINT: 10, 10: 'PAINT', ROTATION_3D: 11,
  11: 'ROTATION_3D' } as const
const KeyframeValueType_names = namesOf<T.KeyframeValueType>(KeyframeValueType)
const KeyframeValueType_numbers = numbersOf(KeyframeValueType)
const writeKeyframeValueType = (b: ByteBuffer, v: string) => b.writeUint(KeyframeValueType_numbers.get(v) ?? invalidEnum('KeyframeValueType', v))

export const KeyframeTrackParameterType = { MANUAL: 0, 0: 'MANUAL', ANIMATION_PRESET: 1, 1: 'ANIMATION_PRESET', ANIMATION_STYLE: 2, 2: 'ANIMATION_STYLE' } as const
const KeyframeTrackParameterType_names = namesOf<T.KeyframeTrackParameterType>(KeyframeTrackParameterType)
const writeKeyframeTrackParameterType = (b: ByteBuffer, v: string) => b.writeUint(v === 'MANUAL' ? 0 : v === 'ANIMATION_PRESET' ? 1 : v === 'ANIMATION_STYLE' ? 2 : invalidEnum('KeyframeTrackParameterType', v))

export const PlaybackStyle = { LOOP: 0, 0: 'LOOP', ONCE: 1, 1: 'ONCE', PING_PONG: 2, 2: 'PING_PONG' } as const
const PlaybackStyle_names = namesOf<T.PlaybackStyle>(PlaybackStyle)
const writePlaybackStyle = (b: ByteBuffer, v: string) => b.writeUint(v === 'LOOP' ? 0 : v === 'ONCE' ? 1 : v === 'PING_PONG' ? 2 : invalidEnum('PlaybackStyle', v))

export const TextElementGrouping = { CHARACTER: 0, 0: 'CHARACTER', WORD: 1, 1: 'WORD', LINE: 2, 2: 'LINE' } as const
const TextElementGrouping_names = namesOf<T.TextElementGrouping>(TextElementGrouping)
const writeTextElementGrouping = (b: ByteBuffer, v: string) => b.writeUint(v === 'CHARACTER' ? 0 : v === 'WORD' ? 1 : v === 'LINE' ? 2 : invalidEnum('TextElementGrouping', v))

export const TextElementDelayOrder = { LEFT_RIGHT: 0, 0: 'LEFT_RIGHT', RIGHT_LEFT: 1, 1: 'RIGHT_LEFT', CENTER_OUT: 2, 2: 'CENTER_OUT', EDGES_IN: 3,
  3: 'EDGES_IN', RANDOM: 4, 4: 'RANDOM' } as const
const TextElementDelayOrder_names = namesOf<T.TextElementDelayOrder>(TextElementDelayOrder)
const writeTextElementDelayOrder = (b: ByteBuffer, v: string) => b.writeUint(v === 'LEFT_RIGHT' ? 0 : v === 'RIGHT_LEFT' ? 1 : v === 'CENTER_OUT' ? 2 : v === 'EDGES_IN' ? 3 : v === 'RANDOM' ? 4 : invalidEnum('TextElementDelayOrder', v))

export const TextElementTransformOriginMode = { ELEMENT: 0, 0: 'ELEMENT', LAYER: 1, 1: 'LAYER' } as const
const TextElementTransformOriginMode_names = namesOf<T.TextElementTransformOriginMode>(TextElementTransformOriginMode)
const writeTextElementTransformOriginMode = (b: ByteBuffer, v: string) => b.writeUint(v === 'ELEMENT' ? 0 : v === 'LAYER' ? 1 : invalidEnum('TextElementTransformOriginMode', v))

export const TransitionOverrideBindingTopLevelField = { NODE_FIELD: 0, 0: 'NODE_FIELD', FILL_PAINTS: 1, 1: 'FILL_PAINTS', STROKE_PAINTS: 2, 2: 'STROKE_PAINTS',
  EFFECTS: 3, 3: 'EFFECTS', AUDIO_FILLS: 4, 4: 'AUDIO_FILLS' } as const
const TransitionOverrideBindingTopLevelField_names = namesOf<T.TransitionOverrideBindingTopLevelField>(TransitionOverrideBindingTopLevelField)
const writeTransitionOverrideBindingTopLevelField = (b: ByteBuffer, v: string) => b.writeUint(v === 'NODE_FIELD' ? 0 : v === 'FILL_PAINTS' ? 1 : v === 'STROKE_PAINTS' ? 2 : v === 'EFFECTS' ? 3 : v === 'AUDIO_FILLS' ? 4 : invalidEnum('TransitionOverrideBindingTopLevelField', v))

export const KeyframeBindingEffectParametrizedField = { RADIUS: 0, 0: 'RADIUS', COLOR: 1, 1: 'COLOR', SPREAD: 2, 2: 'SPREAD', OFFSET_X: 3, 3: 'OFFSET_X', OFFSET_Y: 4,
  4: 'OFFSET_Y', START_RADIUS: 5, 5: 'START_RADIUS', START_OFFSET_X: 6, 6: 'START_OFFSET_X', START_OFFSET_Y: 7,
  7: 'START_OFFSET_Y', END_OFFSET_X: 8, 8: 'END_OFFSET_X', END_OFFSET_Y: 9, 9: 'END_OFFSET_Y', NOISE_SIZE_X: 10,
  10: 'NOISE_SIZE_X', NOISE_SIZE_Y: 11, 11: 'NOISE_SIZE_Y', DENSITY: 12, 12: 'DENSITY', OPACITY: 13,
  13: 'OPACITY', SECONDARY_COLOR: 14, 14: 'SECONDARY_COLOR', REFRACTION_RADIUS: 15, 15: 'REFRACTION_RADIUS',
  REFRACTION_INTENSITY: 16, 16: 'REFRACTION_INTENSITY', SPECULAR_ANGLE: 17, 17: 'SPECULAR_ANGLE',
  SPECULAR_INTENSITY: 18, 18: 'SPECULAR_INTENSITY', CHROMATIC_ABERRATION: 19, 19: 'CHROMATIC_ABERRATION',
  SPLAY: 20, 20: 'SPLAY' } as const
const KeyframeBindingEffectParametrizedField_names = namesOf<T.KeyframeBindingEffectParametrizedField>(KeyframeBindingEffectParametrizedField)
const KeyframeBindingEffectParametrizedField_numbers = numbersOf(KeyframeBindingEffectParametrizedField)
const writeKeyframeBindingEffectParametrizedField = (b: ByteBuffer, v: string) => b.writeUint(KeyframeBindingEffectParametrizedField_numbers.get(v) ?? invalidEnum('KeyframeBindingEffectParametrizedField', v))

export const AudioParametrizedField = { VOLUME: 0, 0: 'VOLUME', TIMELINE_OFFSET: 1, 1: 'TIMELINE_OFFSET' } as const
const AudioParametrizedField_names = namesOf<T.AudioParametrizedField>(AudioParametrizedField)
const writeAudioParametrizedField = (b: ByteBuffer, v: string) => b.writeUint(v === 'VOLUME' ? 0 : v === 'TIMELINE_OFFSET' ? 1 : invalidEnum('AudioParametrizedField', v))

export const ComponentPropType = { BOOL: 0, 0: 'BOOL', TEXT: 1, 1: 'TEXT', NUMBER: 2, 2: 'NUMBER', INSTANCE_SWAP: 3, 3: 'INSTANCE_SWAP',
  VARIANT: 4, 4: 'VARIANT', SLOT: 5, 5: 'SLOT' } as const
const ComponentPropType_names = namesOf<T.ComponentPropType>(ComponentPropType)
const writeComponentPropType = (b: ByteBuffer, v: string) => b.writeUint(v === 'BOOL' ? 0 : v === 'TEXT' ? 1 : v === 'NUMBER' ? 2 : v === 'INSTANCE_SWAP' ? 3 : v === 'VARIANT' ? 4 : v === 'SLOT' ? 5 : invalidEnum('ComponentPropType', v))

export const InstanceSwapPreferredValueType = { COMPONENT: 0, 0: 'COMPONENT', STATE_GROUP: 1, 1: 'STATE_GROUP' } as const
const InstanceSwapPreferredValueType_names = namesOf<T.InstanceSwapPreferredValueType>(InstanceSwapPreferredValueType)
const writeInstanceSwapPreferredValueType = (b: ByteBuffer, v: string) => b.writeUint(v === 'COMPONENT' ? 0 : v === 'STATE_GROUP' ? 1 : invalidEnum('InstanceSwapPreferredValueType', v))

export const ComponentPropNodeField = { VISIBLE: 0, 0: 'VISIBLE', TEXT_DATA: 1, 1: 'TEXT_DATA', OVERRIDDEN_SYMBOL_ID: 2, 2: 'OVERRIDDEN_SYMBOL_ID',
  SLOT_CONTENT_ID: 3, 3: 'SLOT_CONTENT_ID' } as const
const ComponentPropNodeField_names = namesOf<T.ComponentPropNodeField>(ComponentPropNodeField)
const writeComponentPropNodeField = (b: ByteBuffer, v: string) => b.writeUint(v === 'VISIBLE' ? 0 : v === 'TEXT_DATA' ? 1 : v === 'OVERRIDDEN_SYMBOL_ID' ? 2 : v === 'SLOT_CONTENT_ID' ? 3 : invalidEnum('ComponentPropNodeField', v))

export const CodeSyntaxPlatform = { WEB: 0, 0: 'WEB', ANDROID: 1, 1: 'ANDROID', iOS: 2, 2: 'iOS' } as const
const CodeSyntaxPlatform_names = namesOf<T.CodeSyntaxPlatform>(CodeSyntaxPlatform)
const writeCodeSyntaxPlatform = (b: ByteBuffer, v: string) => b.writeUint(v === 'WEB' ? 0 : v === 'ANDROID' ? 1 : v === 'iOS' ? 2 : invalidEnum('CodeSyntaxPlatform', v))

export const SectionStatus = { NONE: 0, 0: 'NONE', BUILD: 1, 1: 'BUILD', COMPLETED: 2, 2: 'COMPLETED' } as const
const SectionStatus_names = namesOf<T.SectionStatus>(SectionStatus)
const writeSectionStatus = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'BUILD' ? 1 : v === 'COMPLETED' ? 2 : invalidEnum('SectionStatus', v))

export const AnnotationPropertyType = { WIDTH: 0, 0: 'WIDTH', HEIGHT: 1, 1: 'HEIGHT', MIN_WIDTH: 2, 2: 'MIN_WIDTH', MAX_WIDTH: 3, 3: 'MAX_WIDTH',
  MIN_HEIGHT: 4, 4: 'MIN_HEIGHT', MAX_HEIGHT: 5, 5: 'MAX_HEIGHT', FILL: 6, 6: 'FILL', STROKE: 7, 7: 'STROKE',
  STROKE_WIDTH: 8, 8: 'STROKE_WIDTH', CORNER_RADIUS: 9, 9: 'CORNER_RADIUS', OPACITY: 10, 10: 'OPACITY',
  EFFECT: 11, 11: 'EFFECT', TEXT_STYLE: 12, 12: 'TEXT_STYLE', TEXT_ALIGN_HORIZONTAL: 13,
  13: 'TEXT_ALIGN_HORIZONTAL', FONT_FAMILY: 14, 14: 'FONT_FAMILY', FONT_STYLE: 15, 15: 'FONT_STYLE',
  FONT_SIZE: 16, 16: 'FONT_SIZE', FONT_WEIGHT: 17, 17: 'FONT_WEIGHT', LINE_HEIGHT: 18, 18: 'LINE_HEIGHT',
  LETTER_SPACING: 19, 19: 'LETTER_SPACING', STACK_SPACING: 20, 20: 'STACK_SPACING', STACK_PADDING: 21,
  21: 'STACK_PADDING', STACK_MODE: 22, 22: 'STACK_MODE', STACK_ALIGNMENT: 23, 23: 'STACK_ALIGNMENT',
  COMPONENT: 24, 24: 'COMPONENT', GRID_ROW_COUNT: 25, 25: 'GRID_ROW_COUNT', GRID_COLUMN_COUNT: 26,
  26: 'GRID_COLUMN_COUNT', GRID_ROW_GAP: 27, 27: 'GRID_ROW_GAP', GRID_COLUMN_GAP: 28, 28: 'GRID_COLUMN_GAP',
  GRID_ROW_ANCHOR_INDEX: 29, 29: 'GRID_ROW_ANCHOR_INDEX', GRID_COLUMN_ANCHOR_INDEX: 30,
  30: 'GRID_COLUMN_ANCHOR_INDEX', GRID_ROW_SPAN: 31, 31: 'GRID_ROW_SPAN', GRID_COLUMN_SPAN: 32,
  32: 'GRID_COLUMN_SPAN' } as const
const AnnotationPropertyType_names = namesOf<T.AnnotationPropertyType>(AnnotationPropertyType)
const AnnotationPropertyType_numbers = numbersOf(AnnotationPropertyType)
const writeAnnotationPropertyType = (b: ByteBuffer, v: string) => b.writeUint(AnnotationPropertyType_numbers.get(v) ?? invalidEnum('AnnotationPropertyType', v))

export const AnnotationCategoryPreset = { NONE: 0, 0: 'NONE', BEHAVIOR: 1, 1: 'BEHAVIOR', ACCESSIBILITY: 2, 2: 'ACCESSIBILITY', CONTENT: 3, 3: 'CONTENT',
  DEVELOPMENT: 4, 4: 'DEVELOPMENT' } as const
const AnnotationCategoryPreset_names = namesOf<T.AnnotationCategoryPreset>(AnnotationCategoryPreset)
const writeAnnotationCategoryPreset = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : v === 'BEHAVIOR' ? 1 : v === 'ACCESSIBILITY' ? 2 : v === 'CONTENT' ? 3 : v === 'DEVELOPMENT' ? 4 : invalidEnum('AnnotationCategoryPreset', v))

export const AnnotationCategoryColor = { GREEN: 0, 0: 'GREEN', BLUE: 1, 1: 'BLUE', PURPLE: 2, 2: 'PURPLE', PINK: 3, 3: 'PINK', RED: 4, 4: 'RED',
  ORANGE: 5, 5: 'ORANGE', YELLOW: 6, 6: 'YELLOW', GRAY: 7, 7: 'GRAY' } as const
const AnnotationCategoryColor_names = namesOf<T.AnnotationCategoryColor>(AnnotationCategoryColor)
const AnnotationCategoryColor_numbers = numbersOf(AnnotationCategoryColor)
const writeAnnotationCategoryColor = (b: ByteBuffer, v: string) => b.writeUint(AnnotationCategoryColor_numbers.get(v) ?? invalidEnum('AnnotationCategoryColor', v))

export const AnnotationMeasurementNodeSide = { TOP: 0, 0: 'TOP', BOTTOM: 1, 1: 'BOTTOM', LEFT: 2, 2: 'LEFT', RIGHT: 3, 3: 'RIGHT' } as const
const AnnotationMeasurementNodeSide_names = namesOf<T.AnnotationMeasurementNodeSide>(AnnotationMeasurementNodeSide)
const writeAnnotationMeasurementNodeSide = (b: ByteBuffer, v: string) => b.writeUint(v === 'TOP' ? 0 : v === 'BOTTOM' ? 1 : v === 'LEFT' ? 2 : v === 'RIGHT' ? 3 : invalidEnum('AnnotationMeasurementNodeSide', v))

export const EditScopeType = { NONE: 0, 0: 'NONE' } as const
const EditScopeType_names = namesOf<T.EditScopeType>(EditScopeType)
const writeEditScopeType = (b: ByteBuffer, v: string) => b.writeUint(v === 'NONE' ? 0 : invalidEnum('EditScopeType', v))

export const BrushOrientation = { FORWARD: 0, 0: 'FORWARD', REVERSE: 1, 1: 'REVERSE' } as const
const BrushOrientation_names = namesOf<T.BrushOrientation>(BrushOrientation)
const writeBrushOrientation = (b: ByteBuffer, v: string) => b.writeUint(v === 'FORWARD' ? 0 : v === 'REVERSE' ? 1 : invalidEnum('BrushOrientation', v))

export const TransformModifierType = { REPEAT: 0, 0: 'REPEAT' } as const
const TransformModifierType_names = namesOf<T.TransformModifierType>(TransformModifierType)
const writeTransformModifierType = (b: ByteBuffer, v: string) => b.writeUint(v === 'REPEAT' ? 0 : invalidEnum('TransformModifierType', v))

export const RepeatType = { LINEAR: 0, 0: 'LINEAR', RADIAL: 1, 1: 'RADIAL' } as const
const RepeatType_names = namesOf<T.RepeatType>(RepeatType)
const writeRepeatType = (b: ByteBuffer, v: string) => b.writeUint(v === 'LINEAR' ? 0 : v === 'RADIAL' ? 1 : invalidEnum('RepeatType', v))

export const EffectAxis = { X: 0, 0: 'X', Y: 1, 1: 'Y' } as const
const EffectAxis_names = namesOf<T.EffectAxis>(EffectAxis)
const writeEffectAxis = (b: ByteBuffer, v: string) => b.writeUint(v === 'X' ? 0 : v === 'Y' ? 1 : invalidEnum('EffectAxis', v))

export const UnitType = { PIXELS: 0, 0: 'PIXELS', RELATIVE: 1, 1: 'RELATIVE' } as const
const UnitType_names = namesOf<T.UnitType>(UnitType)
const writeUnitType = (b: ByteBuffer, v: string) => b.writeUint(v === 'PIXELS' ? 0 : v === 'RELATIVE' ? 1 : invalidEnum('UnitType', v))

export const RepeatOrder = { FORWARD: 0, 0: 'FORWARD', REVERSE: 1, 1: 'REVERSE' } as const
const RepeatOrder_names = namesOf<T.RepeatOrder>(RepeatOrder)
const writeRepeatOrder = (b: ByteBuffer, v: string) => b.writeUint(v === 'FORWARD' ? 0 : v === 'REVERSE' ? 1 : invalidEnum('RepeatOrder', v))

function readGUID(b: ByteBuffer): T.GUID {
  return {
    sessionID: b.readUint(),
    localID: b.readUint(),
  }
}
function writeGUID(b: ByteBuffer, m: T.GUID) {
  if (m.sessionID == null) missing('sessionID'); b.writeUint(m.sessionID)
  if (m.localID == null) missing('localID'); b.writeUint(m.localID)
}
export function encodeGUID(value: T.GUID): Uint8Array
export function encodeGUID(value: T.GUID, buffer: ByteBuffer): void
export function encodeGUID(value: T.GUID, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUID(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUID(source: Uint8Array | ByteBuffer): T.GUID {
  return readGUID(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readParentIndex(b: ByteBuffer): T.ParentIndex {
  return {
    guid: readKnownGuid(b),
    position: b.readString(),
  }
}
function writeParentIndex(b: ByteBuffer, m: T.ParentIndex) {
  if (m.guid == null) missing('guid'); writeGUID(b, m.guid)
  if (m.position == null) missing('position'); b.writeString(m.position)
}
export function encodeParentIndex(value: T.ParentIndex): Uint8Array
export function encodeParentIndex(value: T.ParentIndex, buffer: ByteBuffer): void
export function encodeParentIndex(value: T.ParentIndex, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeParentIndex(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeParentIndex(source: Uint8Array | ByteBuffer): T.ParentIndex {
  return readParentIndex(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readBlob(b: ByteBuffer): T.Blob {
  return {
    bytes: b.readBytes(),
  }
}
function writeBlob(b: ByteBuffer, m: T.Blob) {
  if (m.bytes == null) missing('bytes'); b.writeBytes(m.bytes)
}
export function encodeBlob(value: T.Blob): Uint8Array
export function encodeBlob(value: T.Blob, buffer: ByteBuffer): void
export function encodeBlob(value: T.Blob, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeBlob(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeBlob(source: Uint8Array | ByteBuffer): T.Blob {
  return readBlob(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readMessage(b: ByteBuffer): T.Message {
  b.enter()
  const r: T.Message = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = MessageType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.sessionID = b.readUint(); break
      case 3:
        r.ackID = b.readUint(); break
      case 4:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.nodeChanges = list; break }
      case 6:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readBlob(b); r.blobs = list; break }
      case 12:
        r.pasteID = b.readInt(); break
      case 13:
        r.pasteOffset = readVector(b); break
      case 14:
        r.pasteFileKey = b.readString(); break
      case 19:
        r.pasteIsPartiallyOutsideEnclosingFrame = b.readBool(); break
      case 20:
        r.pastePageId = readGUID(b); break
      case 21:
        r.isCut = b.readBool(); break
      case 27:
        { const v = EditorType_names[b.readUint()]; if (v !== undefined) r.pasteEditorType = v; break }
      case 33:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readClipboardSelectionRegion(b); r.clipboardSelectionRegions = list; break }
      case 41:
        { const v = PasteAssetType_names[b.readUint()]; if (v !== undefined) r.pasteAssetType = v; break }
      case 38:
        r.sentTimestamp = b.readUint64(); break
      case 100:
        r.derivedDataVersion = b.readUint(); break
      case 101:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readItemChange(b); r.itemChanges = list; break }
      case 102:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readOverruled(b); r.overruled = list; break }
      case 22:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readMessage(b); r.localUndoStack = list; break }
      case 23:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readMessage(b); r.localRedoStack = list; break }
      case 46:
        { const n = b.readCount(2); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUID(b); r.undoBatchPageIds = list; break }
      case 34:
        r.encodedOffsetsIndex = readEncodedOffsetsIndex(b); break
      default:
        if (id > 102) invalidMessage(b, 'Message')
        b.readByte() // retired
    }
  }
}
const Message_places = new FieldPlaces(['type', 'sessionID', 'ackID', 'nodeChanges', 'blobs', 'pasteID', 'pasteOffset', 'pasteFileKey',
  'pasteIsPartiallyOutsideEnclosingFrame', 'pastePageId', 'isCut', 'pasteEditorType',
  'clipboardSelectionRegions', 'pasteAssetType', 'sentTimestamp', 'derivedDataVersion', 'itemChanges',
  'overruled', 'localUndoStack', 'localRedoStack', 'undoBatchPageIds', 'encodedOffsetsIndex'])
function writeMessageField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeMessageType(b, v); break
    case 1: b.writeByte(2); b.writeUint(v); break
    case 2: b.writeByte(3); b.writeUint(v); break
    case 3: b.writeByte(4); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) }; break
    case 4: b.writeByte(6); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeBlob(b, list[i]) }; break
    case 5: b.writeByte(12); b.writeInt(v); break
    case 6: b.writeByte(13); writeVector(b, v); break
    case 7: b.writeByte(14); b.writeString(v); break
    case 8: b.writeByte(19); b.writeBool(v); break
    case 9: b.writeByte(20); writeGUID(b, v); break
    case 10: b.writeByte(21); b.writeBool(v); break
    case 11: b.writeByte(27); writeEditorType(b, v); break
    case 12: b.writeByte(33); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeClipboardSelectionRegion(b, list[i]) }; break
    case 13: b.writeByte(41); writePasteAssetType(b, v); break
    case 14: b.writeByte(38); b.writeUint64(v); break
    case 15: b.writeByte(100); b.writeUint(v); break
    case 16: b.writeByte(101); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeItemChange(b, list[i]) }; break
    case 17: b.writeByte(102); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeOverruled(b, list[i]) }; break
    case 18: b.writeByte(22); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeMessage(b, list[i]) }; break
    case 19: b.writeByte(23); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeMessage(b, list[i]) }; break
    case 20: b.writeByte(46); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUID(b, list[i]) }; break
    case 21: b.writeByte(34); writeEncodedOffsetsIndex(b, v); break
  }
}
function writeMessage(b: ByteBuffer, m: T.Message) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.Message]
    if (v == null) continue
    const place = Message_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, Message_places, writeMessageField)
      break
    }
    last = place
    writeMessageField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeMessage(value: T.Message): Uint8Array
export function encodeMessage(value: T.Message, buffer: ByteBuffer): void
export function encodeMessage(value: T.Message, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  b.room(roomOf(value))
  writeMessage(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeMessage(source: Uint8Array | ByteBuffer): T.Message {
  return readMessage(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readItemChange(b: ByteBuffer): T.ItemChange {
  const r: T.ItemChange = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.field = b.readString(); break
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readString(); r.keys = list; break }
      case 4:
        r.others = b.readBool(); break
      case 5:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readTextBase(b); r.texts = list; break }
      default:
        invalidMessage(b, 'ItemChange')
    }
  }
}
function writeItemChange(b: ByteBuffer, m: T.ItemChange) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.field != null) { b.writeByte(2); b.writeString(m.field) }
  if (m.keys != null) { b.writeByte(3); { const list = m.keys; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeString(list[i]) } }
  if (m.others != null) { b.writeByte(4); b.writeBool(m.others) }
  if (m.texts != null) { b.writeByte(5); { const list = m.texts; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeTextBase(b, list[i]) } }
  b.writeByte(0)
}
export function encodeItemChange(value: T.ItemChange): Uint8Array
export function encodeItemChange(value: T.ItemChange, buffer: ByteBuffer): void
export function encodeItemChange(value: T.ItemChange, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeItemChange(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeItemChange(source: Uint8Array | ByteBuffer): T.ItemChange {
  return readItemChange(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTextBase(b: ByteBuffer): T.TextBase {
  const r: T.TextBase = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.key = b.readString(); break
      case 2:
        r.data = readTextData(b); break
      default:
        invalidMessage(b, 'TextBase')
    }
  }
}
function writeTextBase(b: ByteBuffer, m: T.TextBase) {
  if (m.key != null) { b.writeByte(1); b.writeString(m.key) }
  if (m.data != null) { b.writeByte(2); writeTextData(b, m.data) }
  b.writeByte(0)
}
export function encodeTextBase(value: T.TextBase): Uint8Array
export function encodeTextBase(value: T.TextBase, buffer: ByteBuffer): void
export function encodeTextBase(value: T.TextBase, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTextBase(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTextBase(source: Uint8Array | ByteBuffer): T.TextBase {
  return readTextBase(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readOverruled(b: ByteBuffer): T.Overruled {
  const r: T.Overruled = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.theirs = readNodeChange(b); break
      case 2:
        r.ours = readNodeChange(b); break
      default:
        invalidMessage(b, 'Overruled')
    }
  }
}
function writeOverruled(b: ByteBuffer, m: T.Overruled) {
  if (m.theirs != null) { b.writeByte(1); writeNodeChange(b, m.theirs) }
  if (m.ours != null) { b.writeByte(2); writeNodeChange(b, m.ours) }
  b.writeByte(0)
}
export function encodeOverruled(value: T.Overruled): Uint8Array
export function encodeOverruled(value: T.Overruled, buffer: ByteBuffer): void
export function encodeOverruled(value: T.Overruled, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeOverruled(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeOverruled(source: Uint8Array | ByteBuffer): T.Overruled {
  return readOverruled(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEncodedOffsetsIndex(b: ByteBuffer): T.EncodedOffsetsIndex {
  const r: T.EncodedOffsetsIndex = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.nodeChangesFieldOffset = b.readUint(); break
      case 2:
        r.nodeChangesFieldLength = b.readUint(); break
      case 3:
        r.blobsFieldOffset = b.readUint(); break
      case 4:
        { const n = b.readCount(3); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUIDAndEncodedOffset(b); r.nodeChangeOffsets = list; break }
      default:
        invalidMessage(b, 'EncodedOffsetsIndex')
    }
  }
}
function writeEncodedOffsetsIndex(b: ByteBuffer, m: T.EncodedOffsetsIndex) {
  if (m.nodeChangesFieldOffset != null) { b.writeByte(1); b.writeUint(m.nodeChangesFieldOffset) }
  if (m.nodeChangesFieldLength != null) { b.writeByte(2); b.writeUint(m.nodeChangesFieldLength) }
  if (m.blobsFieldOffset != null) { b.writeByte(3); b.writeUint(m.blobsFieldOffset) }
  if (m.nodeChangeOffsets != null) { b.writeByte(4); { const list = m.nodeChangeOffsets; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUIDAndEncodedOffset(b, list[i]) } }
  b.writeByte(0)
}
export function encodeEncodedOffsetsIndex(value: T.EncodedOffsetsIndex): Uint8Array
export function encodeEncodedOffsetsIndex(value: T.EncodedOffsetsIndex, buffer: ByteBuffer): void
export function encodeEncodedOffsetsIndex(value: T.EncodedOffsetsIndex, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEncodedOffsetsIndex(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEncodedOffsetsIndex(source: Uint8Array | ByteBuffer): T.EncodedOffsetsIndex {
  return readEncodedOffsetsIndex(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDAndEncodedOffset(b: ByteBuffer): T.GUIDAndEncodedOffset {
  return {
    guid: readGUID(b),
    offset: b.readUint(),
  }
}
function writeGUIDAndEncodedOffset(b: ByteBuffer, m: T.GUIDAndEncodedOffset) {
  if (m.guid == null) missing('guid'); writeGUID(b, m.guid)
  if (m.offset == null) missing('offset'); b.writeUint(m.offset)
}
export function encodeGUIDAndEncodedOffset(value: T.GUIDAndEncodedOffset): Uint8Array
export function encodeGUIDAndEncodedOffset(value: T.GUIDAndEncodedOffset, buffer: ByteBuffer): void
export function encodeGUIDAndEncodedOffset(value: T.GUIDAndEncodedOffset, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDAndEncodedOffset(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDAndEncodedOffset(source: Uint8Array | ByteBuffer): T.GUIDAndEncodedOffset {
  return readGUIDAndEncodedOffset(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readClipboardSelectionRegion(b: ByteBuffer): T.ClipboardSelectionRegion {
  const r: T.ClipboardSelectionRegion = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.parent = readGUID(b); break
      case 2:
        { const n = b.readCount(2); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUID(b); r.nodes = list; break }
      case 3:
        r.enclosingFrameOffset = readVector(b); break
      case 4:
        r.pasteIsPartiallyOutsideEnclosingFrame = b.readBool(); break
      case 5:
        { const v = SelectionRegionFocusType_names[b.readUint()]; if (v !== undefined) r.focusType = v; break }
      default:
        invalidMessage(b, 'ClipboardSelectionRegion')
    }
  }
}
function writeClipboardSelectionRegion(b: ByteBuffer, m: T.ClipboardSelectionRegion) {
  if (m.parent != null) { b.writeByte(1); writeGUID(b, m.parent) }
  if (m.nodes != null) { b.writeByte(2); { const list = m.nodes; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUID(b, list[i]) } }
  if (m.enclosingFrameOffset != null) { b.writeByte(3); writeVector(b, m.enclosingFrameOffset) }
  if (m.pasteIsPartiallyOutsideEnclosingFrame != null) { b.writeByte(4); b.writeBool(m.pasteIsPartiallyOutsideEnclosingFrame) }
  if (m.focusType != null) { b.writeByte(5); writeSelectionRegionFocusType(b, m.focusType) }
  b.writeByte(0)
}
export function encodeClipboardSelectionRegion(value: T.ClipboardSelectionRegion): Uint8Array
export function encodeClipboardSelectionRegion(value: T.ClipboardSelectionRegion, buffer: ByteBuffer): void
export function encodeClipboardSelectionRegion(value: T.ClipboardSelectionRegion, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeClipboardSelectionRegion(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeClipboardSelectionRegion(source: Uint8Array | ByteBuffer): T.ClipboardSelectionRegion {
  return readClipboardSelectionRegion(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

const NodeChangeRecord = plainObjects(function (this: Record<string, number>, fill: boolean) {
  if (fill) { this.f0 = 0; this.f1 = 0; this.f2 = 0; this.f3 = 0; this.f4 = 0; this.f5 = 0; this.f6 = 0; this.f7 = 0; this.f8 = 0; this.f9 = 0; this.f10 = 0; this.f11 = 0; this.f12 = 0; this.f13 = 0; this.f14 = 0; this.f15 = 0 }
})
function readNodeChange(b: ByteBuffer): T.NodeChange {
  b.enter()
  const r: T.NodeChange = b.nextIs(1) ? nodeWithId(readKnownGuid(b)) : new NodeChangeRecord(false)
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.guid = readKnownGuid(b); break
      case 2:
        { const v = NodePhase_names[b.readUint()]; if (v !== undefined) r.phase = v; break }
      case 3:
        { const v = NodeType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 4:
        r.name = b.readString(); break
      case 5:
        r.parentIndex = readParentIndex(b); break
      case 6:
        r.transform = readMatrix(b); break
      case 7:
        r.size = readRepeated(b, readVector); break
      case 8:
        r.visible = b.readBool(); break
      case 9:
        r.opacity = b.readFloat(); break
      case 10:
        r.fillPaints = readRepeated(b, readPaintList); break
      case 11:
        r.strokePaints = readRepeated(b, readPaintList); break
      case 12:
        r.strokeWeight = b.readFloat(); break
      case 13:
        { const v = StrokeAlign_names[b.readUint()]; if (v !== undefined) r.strokeAlign = v; break }
      case 14:
        r.cornerRadius = b.readFloat(); break
      case 15:
        r.textData = readTextData(b); break
      case 16:
        r.fontName = readRepeated(b, readFontName); break
      case 19:
        r.fontSize = b.readFloat(); break
      case 20:
        r.styleID = b.readUint(); break
      case 21:
        r.guidPath = readGUIDPath(b); break
      case 22:
        r.layerKey = readGUID(b); break
      case 23:
        r.symbolData = readSymbolData(b); break
      case 24:
        r.derivedTextData = readDerivedTextData(b); break
      case 25:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.derivedSymbolData = list; break }
      case 26:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPath(b); r.fillGeometry = list; break }
      case 27:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPath(b); r.strokeGeometry = list; break }
      case 28:
        { const v = BlendMode_names[b.readUint()]; if (v !== undefined) r.blendMode = v; break }
      case 29:
        r.effects = readRepeated(b, readEffectList); break
      case 30:
        r.vectorData = readVectorData(b); break
      case 31:
        { const v = StackMode_names[b.readUint()]; if (v !== undefined) r.stackMode = v; break }
      case 32:
        r.stackSpacing = b.readFloat(); break
      case 33:
        r.stackHorizontalPadding = b.readFloat(); break
      case 34:
        r.stackVerticalPadding = b.readFloat(); break
      case 35:
        r.stackPaddingRight = b.readFloat(); break
      case 36:
        r.stackPaddingBottom = b.readFloat(); break
      case 37:
        { const v = StackSize_names[b.readUint()]; if (v !== undefined) r.stackPrimarySizing = v; break }
      case 38:
        { const v = StackSize_names[b.readUint()]; if (v !== undefined) r.stackCounterSizing = v; break }
      case 39:
        { const v = StackJustify_names[b.readUint()]; if (v !== undefined) r.stackPrimaryAlignItems = v; break }
      case 40:
        { const v = StackAlign_names[b.readUint()]; if (v !== undefined) r.stackCounterAlignItems = v; break }
      case 41:
        r.stackChildPrimaryGrow = b.readFloat(); break
      case 42:
        { const v = StackCounterAlign_names[b.readUint()]; if (v !== undefined) r.stackChildAlignSelf = v; break }
      case 43:
        { const v = StackPositioning_names[b.readUint()]; if (v !== undefined) r.stackPositioning = v; break }
      case 44:
        r.frameMaskDisabled = b.readBool(); break
      case 45:
        r.resizeToFit = b.readBool(); break
      case 46:
        { const v = ConstraintType_names[b.readUint()]; if (v !== undefined) r.horizontalConstraint = v; break }
      case 47:
        { const v = ConstraintType_names[b.readUint()]; if (v !== undefined) r.verticalConstraint = v; break }
      case 48:
        r.lineHeight = readRepeated(b, readNumber); break
      case 49:
        r.letterSpacing = readRepeated(b, readNumber); break
      case 50:
        { const v = TextAutoResize_names[b.readUint()]; if (v !== undefined) r.textAutoResize = v; break }
      case 51:
        { const v = TextAlignHorizontal_names[b.readUint()]; if (v !== undefined) r.textAlignHorizontal = v; break }
      case 52:
        { const v = TextAlignVertical_names[b.readUint()]; if (v !== undefined) r.textAlignVertical = v; break }
      case 105:
        r.autoRename = b.readBool(); break
      case 107:
        r.overriddenSymbolID = readGUID(b); break
      case 111:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readComponentPropAssignment(b); r.componentPropAssignments = list; break }
      case 113:
        r.parameterConsumptionMap = readVariableDataMap(b); break
      case 115:
        r.styleIdForFill = readStyleId(b); break
      case 117:
        r.styleIdForStrokeFill = readStyleId(b); break
      case 123:
        r.styleIdForText = readStyleId(b); break
      case 125:
        r.styleIdForEffect = readStyleId(b); break
      case 126:
        r.rectangleCornerRadiiIndependent = b.readBool(); break
      case 127:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readUint(); r.clearedFields = list; break }
      case 128:
        r.locked = b.readBool(); break
      case 129:
        r.styleIdForGrid = readStyleId(b); break
      case 130:
        r.rectangleTopLeftCornerRadius = b.readFloat(); break
      case 131:
        r.rectangleTopRightCornerRadius = b.readFloat(); break
      case 132:
        r.rectangleBottomRightCornerRadius = b.readFloat(); break
      case 133:
        r.rectangleBottomLeftCornerRadius = b.readFloat(); break
      case 134:
        r.cornerSmoothing = b.readFloat(); break
      case 135:
        r.invertedCornerMask = b.readUint(); break
      case 136:
        { const v = StrokeCap_names[b.readUint()]; if (v !== undefined) r.strokeCap = v; break }
      case 137:
        { const v = StrokeJoin_names[b.readUint()]; if (v !== undefined) r.strokeJoin = v; break }
      case 138:
        r.miterLimit = b.readFloat(); break
      case 141:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readFloat(); r.dashPattern = list; break }
      case 142:
        r.borderTopWeight = b.readFloat(); break
      case 143:
        r.borderRightWeight = b.readFloat(); break
      case 145:
        r.borderBottomWeight = b.readFloat(); break
      case 146:
        r.borderLeftWeight = b.readFloat(); break
      case 147:
        r.borderStrokeWeightsIndependent = b.readBool(); break
      case 148:
        r.mask = b.readBool(); break
      case 149:
        { const v = MaskType_names[b.readUint()]; if (v !== undefined) r.maskType = v; break }
      case 151:
        r.proportionsConstrained = b.readBool(); break
      case 159:
        r.arcData = readArcData(b); break
      case 160:
        r.starInnerScale = b.readFloat(); break
      case 163:
        r.count = b.readUint(); break
      case 165:
        r.pathTrim = readOptionalVector(b); break
      case 171:
        { const v = BooleanOperation_names[b.readUint()]; if (v !== undefined) r.booleanOperation = v; break }
      case 174:
        { const v = VertexMirroring_names[b.readUint()]; if (v !== undefined) r.vertexMirroring = v; break }
      case 184:
        r.stackCounterSpacing = b.readFloat(); break
      case 186:
        { const v = StackCounterAlignContent_names[b.readUint()]; if (v !== undefined) r.stackCounterAlignContent = v; break }
      case 195:
        { const v = StackWrap_names[b.readUint()]; if (v !== undefined) r.stackWrap = v; break }
      case 196:
        r.stackReverseZIndex = b.readBool(); break
      case 198:
        r.bordersTakeSpace = b.readBool(); break
      case 199:
        r.minSize = readOptionalVector(b); break
      case 200:
        r.maxSize = readOptionalVector(b); break
      case 201:
        r.gridRows = readGUIDPositionMap(b); break
      case 202:
        r.gridColumns = readGUIDPositionMap(b); break
      case 203:
        r.gridRowSizes = readGUIDGridTrackSizeMap(b); break
      case 204:
        r.gridColumnSizes = readGUIDGridTrackSizeMap(b); break
      case 205:
        r.gridRowGap = b.readFloat(); break
      case 206:
        r.gridColumnGap = b.readFloat(); break
      case 209:
        r.gridRowAnchor = readGUID(b); break
      case 210:
        r.gridColumnAnchor = readGUID(b); break
      case 213:
        r.gridRowSpan = b.readUint(); break
      case 215:
        r.gridColumnSpan = b.readUint(); break
      case 216:
        { const v = GridAutoTracks_names[b.readUint()]; if (v !== undefined) r.gridAutoTracks = v; break }
      case 218:
        r.gridReflowEnabled = b.readBool(); break
      case 219:
        r.paragraphSpacing = b.readFloat(); break
      case 221:
        r.paragraphIndent = b.readFloat(); break
      case 223:
        r.listSpacing = b.readFloat(); break
      case 225:
        { const v = TextTruncation_names[b.readUint()]; if (v !== undefined) r.textTruncation = v; break }
      case 226:
        r.maxLines = b.readInt(); break
      case 229:
        { const v = TextCase_names[b.readUint()]; if (v !== undefined) r.textCase = v; break }
      case 230:
        { const v = TextDecoration_names[b.readUint()]; if (v !== undefined) r.textDecoration = v; break }
      case 231:
        { const v = TextDecorationStyle_names[b.readUint()]; if (v !== undefined) r.textDecorationStyle = v; break }
      case 232:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPaint(b); r.textDecorationFillPaints = list; break }
      case 233:
        r.textDecorationSkipInk = b.readBool(); break
      case 234:
        r.textDecorationThickness = readNumber(b); break
      case 235:
        r.textUnderlineOffset = readNumber(b); break
      case 236:
        { const v = TextWrapStyle_names[b.readUint()]; if (v !== undefined) r.textWrapStyle = v; break }
      case 237:
        { const v = LeadingTrim_names[b.readUint()]; if (v !== undefined) r.leadingTrim = v; break }
      case 238:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readFontVariation(b); r.fontVariations = list; break }
      case 248:
        r.detachOpticalSizeFromFontSize = b.readBool(); break
      case 249:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readString(); r.toggledOnOTFeatures = list; break }
      case 256:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readString(); r.toggledOffOTFeatures = list; break }
      case 260:
        { const v = FontVariantNumericFigure_names[b.readUint()]; if (v !== undefined) r.fontVariantNumericFigure = v; break }
      case 261:
        { const v = FontVariantNumericSpacing_names[b.readUint()]; if (v !== undefined) r.fontVariantNumericSpacing = v; break }
      case 264:
        { const v = FontVariantNumericFraction_names[b.readUint()]; if (v !== undefined) r.fontVariantNumericFraction = v; break }
      case 266:
        r.fontVariantOrdinal = b.readBool(); break
      case 267:
        r.fontVariantSlashedZero = b.readBool(); break
      case 268:
        r.textUserLayoutVersion = b.readUint(); break
      case 269:
        r.textExplicitLayoutVersion = b.readUint(); break
      case 271:
        r.textBidiVersion = b.readUint(); break
      case 279:
        r.hyperlink = readHyperlink(b); break
      case 280:
        r.textPathStart = readTextPathStart(b); break
      case 283:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readLayoutGrid(b); r.layoutGrids = list; break }
      case 294:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGuide(b); r.guides = list; break }
      case 295:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readExportSettings(b); r.exportSettings = list; break }
      case 296:
        r.videoPlayback = readVideoPlayback(b); break
      case 297:
        r.strokeBrush = readGUID(b); break
      case 298:
        { const v = BrushType_names[b.readUint()]; if (v !== undefined) r.brushType = v; break }
      case 299:
        r.scatterStrokeSettings = readScatterStrokeSettings(b); break
      case 300:
        r.stretchStrokeSettings = readStretchStrokeSettings(b); break
      case 305:
        r.dynamicStrokeSettings = readDynamicStrokeSettings(b); break
      case 312:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableWidthPoint(b); r.variableWidthPoints = list; break }
      case 313:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readTransformModifier(b); r.transformModifiers = list; break }
      case 314:
        r.isStateGroup = b.readBool(); break
      case 315:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readComponentPropDef(b); r.componentPropDefs = list; break }
      case 316:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readComponentPropRef(b); r.componentPropRefs = list; break }
      case 317:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariantPropSpec(b); r.variantPropSpecs = list; break }
      case 318:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readStateGroupPropertyValueOrder(b); r.stateGroupPropertyValueOrders = list; break }
      case 319:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readSymbolLink(b); r.symbolLinks = list; break }
      case 320:
        r.propsAreBubbled = b.readBool(); break
      case 321:
        r.isSlot = b.readBool(); break
      case 322:
        r.isSlotContent = b.readBool(); break
      case 323:
        r.slotContentId = readSlotContentId(b); break
      case 324:
        r.overrideLevel = b.readUint(); break
      case 325:
        r.detachedSymbolId = readSymbolId(b); break
      case 326:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readInstanceOverrideStash(b); r.instanceOverrideStash = list; break }
      case 330:
        r.key = b.readString(); break
      case 331:
        r.version = b.readString(); break
      case 332:
        r.publishedVersion = b.readString(); break
      case 333:
        r.sharedSymbolVersion = b.readString(); break
      case 334:
        r.componentKey = b.readString(); break
      case 335:
        r.sourceLibraryKey = b.readString(); break
      case 336:
        r.libraryMoveInfo = readLibraryMoveInfo(b); break
      case 337:
        r.publishID = b.readString(); break
      case 339:
        r.isPublishable = b.readBool(); break
      case 342:
        r.isSymbolPublishable = b.readBool(); break
      case 343:
        r.isSoftDeleted = b.readBool(); break
      case 349:
        r.description = b.readString(); break
      case 351:
        r.sortPosition = b.readString(); break
      case 353:
        { const v = StyleType_names[b.readUint()]; if (v !== undefined) r.styleType = v; break }
      case 355:
        r.variableSetID = readVariableSetID(b); break
      case 358:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableSetMode(b); r.variableSetModes = list; break }
      case 359:
        { const v = VariableResolvedDataType_names[b.readUint()]; if (v !== undefined) r.variableResolvedType = v; break }
      case 365:
        r.variableDataValues = readVariableDataValues(b); break
      case 369:
        { const list: T.VariableScope[] = []; for (let n = b.readCount(1); n > 0; n--) { const v = VariableScope_names[b.readUint()]; if (v !== undefined) list.push(v) }; r.variableScopes = list; break }
      case 374:
        r.overriddenVariableId = readVariableID(b); break
      case 375:
        r.variableModeBySetMap = readVariableModeBySetMap(b); break
      case 376:
        r.codeSyntax = readCodeSyntaxMap(b); break
      case 380:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPrototypeInteraction(b); r.prototypeInteractions = list; break }
      case 384:
        r.prototypeStartingPoint = readPrototypeStartingPoint(b); break
      case 395:
        r.prototypeDevice = readPrototypeDevice(b); break
      case 396:
        r.prototypeBackgroundColor = readColor(b); break
      case 411:
        r.prototypeTextInput = readPrototypeTextInput(b); break
      case 412:
        { const v = PrototypeCursor_names[b.readUint()]; if (v !== undefined) r.prototypeCursor = v; break }
      case 413:
        { const v = ScrollDirection_names[b.readUint()]; if (v !== undefined) r.scrollDirection = v; break }
      case 415:
        { const v = ScrollBehavior_names[b.readUint()]; if (v !== undefined) r.scrollBehavior = v; break }
      case 416:
        r.prototypeScrollbar = b.readBool(); break
      case 423:
        r.prototypeScrollbarColor = readColor(b); break
      case 424:
        r.prototypeScrollbarWidth = b.readFloat(); break
      case 425:
        { const v = OverlayPositionType_names[b.readUint()]; if (v !== undefined) r.overlayPositionType = v; break }
      case 432:
        r.overlayBackgroundAppearance = readOverlayBackgroundAppearance(b); break
      case 435:
        { const v = OverlayBackgroundInteraction_names[b.readUint()]; if (v !== undefined) r.overlayBackgroundInteraction = v; break }
      case 436:
        { const v = OverlayEdgeBehavior_names[b.readUint()]; if (v !== undefined) r.overlayEdgeBehavior = v; break }
      case 437:
        { const v = OverlayFitWindow_names[b.readUint()]; if (v !== undefined) r.overlayFitWindow = v; break }
      case 438:
        r.overlayStack = readOverlayStack(b); break
      case 439:
        r.internalOnly = b.readBool(); break
      case 440:
        { const v = DocumentColorProfile_names[b.readUint()]; if (v !== undefined) r.documentColorProfile = v; break }
      case 441:
        r.backgroundColor = readColor(b); break
      case 442:
        r.backgroundOpacity = b.readFloat(); break
      case 445:
        r.backgroundEnabled = b.readBool(); break
      case 446:
        r.thumbnailInfo = readThumbnailInfo(b); break
      case 447:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readLibrarySubscription(b); r.librarySubscriptions = list; break }
      case 448:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPluginData(b); r.pluginData = list; break }
      case 449:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPluginRelaunchData(b); r.pluginRelaunchData = list; break }
      case 450:
        r.editInfo = readEditInfo(b); break
      case 452:
        r.sectionStatusInfo = readSectionStatusInfo(b); break
      case 453:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAnnotation(b); r.annotations = list; break }
      case 455:
        r.annotationCategories = readAnnotationCategories(b); break
      case 463:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAnnotationMeasurement(b); r.annotationMeasurements = list; break }
      case 464:
        r.editScopeInfo = readEditScopeInfo(b); break
      case 466:
        r.easingData = readEasingData(b); break
      case 474:
        r.backingAnimationPresetId = readAnimationPresetId(b); break
      case 475:
        r.timelineOffset = b.readInt64(); break
      case 476:
        r.timelineDuration = b.readInt64(); break
      case 477:
        r.timelineOffsetVar = readVariableData(b); break
      case 482:
        r.timelineDurationVar = readVariableData(b); break
      case 483:
        r.timelineDefinitions = readTimelineDefinitionsMap(b); break
      case 488:
        r.timelineAssignments = readTimelineAssignmentsMap(b); break
      case 495:
        r.timelineDefId = readGUID(b); break
      case 505:
        r.keyframeBindingLocation = readNodeContentsKeyframeBindingLocation(b); break
      case 506:
        { const v = KeyframeOperation_names[b.readUint()]; if (v !== undefined) r.keyframeOperation = v; break }
      case 507:
        r.keyframeTimeUs = b.readInt64(); break
      case 508:
        r.keyframeValue = readKeyframeValueData(b); break
      case 509:
        r.animationPresets = readAnimationPresets(b); break
      case 510:
        r.animationStyleBindingId = readGUID(b); break
      case 511:
        r.styleAnimation = readStyleAnimation(b); break
      case 512:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readStyleIdForAnimation(b); r.styleIdsForAnimation = list; break }
      case 513:
        r.motionTransform = readTRSSTransform2D(b); break
      case 514:
        r.motionTransformOrigin = readTransformOrigin(b); break
      case 521:
        r.transform3D = readRotation3D(b); break
      case 523:
        r.transform3DPerspective = b.readFloat(); break
      case 535:
        r.scene3DPerspective = b.readFloat(); break
      case 542:
        r.stackLayoutVersion = b.readUint(); break
      case 543:
        r.booleanOperationVersion = b.readUint(); break
      case 544:
        r.placeholder544 = b.readBytes(); break
      case 545:
        r.placeholder545 = b.readBytes(); break
      case 552:
        r.placeholder552 = b.readBytes(); break
      case 553:
        r.placeholder553 = b.readBytes(); break
      case 555:
        r.placeholder555 = b.readBytes(); break
      case 556:
        r.placeholder556 = b.readBytes(); break
      case 566:
        r.placeholder566 = b.readBytes(); break
      case 574:
        r.placeholder574 = b.readBytes(); break
      case 580:
        r.placeholder580 = b.readBytes(); break
      case 582:
        r.placeholder582 = b.readBytes(); break
      case 583:
        r.placeholder583 = b.readBytes(); break
      case 586:
        r.placeholder586 = b.readBytes(); break
      case 587:
        r.placeholder587 = b.readBytes(); break
      case 594:
        r.placeholder594 = b.readBytes(); break
      case 591:
        { const v = TrackLoopMode_names[b.readUint()]; if (v !== undefined) r.trackLoopMode = v; break }
      case 597:
        r.linkMotionScaleAspectRatio = b.readBool(); break
      case 598:
        r.motionPathBezierHandles = readBezierHandles(b); break
      case 599:
        { const v = InterpolationColorSpace_names[b.readUint()]; if (v !== undefined) r.interpolationColorSpace = v; break }
      case 600:
        { const v = InterpolationHueMethod_names[b.readUint()]; if (v !== undefined) r.interpolationHueMethod = v; break }
      case 601:
        r.timelineKeyframeSnappingFps = readFrameRate(b); break
      case 602:
        r.quantizeTimelinePlayback = b.readBool(); break
      case 603:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAudioFill(b); r.audioFills = list; break }
      case 605:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAudioTrack(b); r.audioTracks = list; break }
      case 610:
        r.textElementDelayBehaviour = readTextElementDelayBehaviour(b); break
      case 613:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAudioBeatAnalysis(b); r.audioBeatAnalyses = list; break }
      case 1000:
        r.textLanguage = b.readString(); break
      default:
        if (id > 1000) invalidMessage(b, 'NodeChange')
        b.readByte() // retired
    }
  }
}
const NodeChange_places = new FieldPlaces(['guid', 'phase', 'type', 'name', 'parentIndex', 'transform', 'size', 'visible', 'opacity', 'fillPaints',
  'strokePaints', 'strokeWeight', 'strokeAlign', 'cornerRadius', 'textData', 'fontName', 'fontSize', 'styleID',
  'guidPath', 'layerKey', 'symbolData', 'derivedTextData', 'derivedSymbolData', 'fillGeometry', 'strokeGeometry',
  'blendMode', 'effects', 'vectorData', 'stackMode', 'stackSpacing', 'stackHorizontalPadding',
  'stackVerticalPadding', 'stackPaddingRight', 'stackPaddingBottom', 'stackPrimarySizing', 'stackCounterSizing',
  'stackPrimaryAlignItems', 'stackCounterAlignItems', 'stackChildPrimaryGrow', 'stackChildAlignSelf',
  'stackPositioning', 'frameMaskDisabled', 'resizeToFit', 'horizontalConstraint', 'verticalConstraint',
  'lineHeight', 'letterSpacing', 'textAutoResize', 'textAlignHorizontal', 'textAlignVertical', 'autoRename',
  'overriddenSymbolID', 'componentPropAssignments', 'parameterConsumptionMap', 'styleIdForFill',
  'styleIdForStrokeFill', 'styleIdForText', 'styleIdForEffect', 'rectangleCornerRadiiIndependent',
  'clearedFields', 'locked', 'styleIdForGrid', 'rectangleTopLeftCornerRadius', 'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius', 'rectangleBottomLeftCornerRadius', 'cornerSmoothing', 'invertedCornerMask',
  'strokeCap', 'strokeJoin', 'miterLimit', 'dashPattern', 'borderTopWeight', 'borderRightWeight',
  'borderBottomWeight', 'borderLeftWeight', 'borderStrokeWeightsIndependent', 'mask', 'maskType',
  'proportionsConstrained', 'arcData', 'starInnerScale', 'count', 'pathTrim', 'booleanOperation',
  'vertexMirroring', 'stackCounterSpacing', 'stackCounterAlignContent', 'stackWrap', 'stackReverseZIndex',
  'bordersTakeSpace', 'minSize', 'maxSize', 'gridRows', 'gridColumns', 'gridRowSizes', 'gridColumnSizes',
  'gridRowGap', 'gridColumnGap', 'gridRowAnchor', 'gridColumnAnchor', 'gridRowSpan', 'gridColumnSpan',
  'gridAutoTracks', 'gridReflowEnabled', 'paragraphSpacing', 'paragraphIndent', 'listSpacing', 'textTruncation',
  'maxLines', 'textCase', 'textDecoration', 'textDecorationStyle', 'textDecorationFillPaints',
  'textDecorationSkipInk', 'textDecorationThickness', 'textUnderlineOffset', 'textWrapStyle', 'leadingTrim',
  'fontVariations', 'detachOpticalSizeFromFontSize', 'toggledOnOTFeatures', 'toggledOffOTFeatures',
  'fontVariantNumericFigure', 'fontVariantNumericSpacing', 'fontVariantNumericFraction', 'fontVariantOrdinal',
  'fontVariantSlashedZero', 'textUserLayoutVersion', 'textExplicitLayoutVersion', 'textBidiVersion', 'hyperlink',
  'textPathStart', 'layoutGrids', 'guides', 'exportSettings', 'videoPlayback', 'strokeBrush', 'brushType',
  'scatterStrokeSettings', 'stretchStrokeSettings', 'dynamicStrokeSettings', 'variableWidthPoints',
  'transformModifiers', 'isStateGroup', 'componentPropDefs', 'componentPropRefs', 'variantPropSpecs',
  'stateGroupPropertyValueOrders', 'symbolLinks', 'propsAreBubbled', 'isSlot', 'isSlotContent', 'slotContentId',
  'overrideLevel', 'detachedSymbolId', 'instanceOverrideStash', 'key', 'version', 'publishedVersion',
  'sharedSymbolVersion', 'componentKey', 'sourceLibraryKey', 'libraryMoveInfo', 'publishID', 'isPublishable',
  'isSymbolPublishable', 'isSoftDeleted', 'description', 'sortPosition', 'styleType', 'variableSetID',
  'variableSetModes', 'variableResolvedType', 'variableDataValues', 'variableScopes', 'overriddenVariableId',
  'variableModeBySetMap', 'codeSyntax', 'prototypeInteractions', 'prototypeStartingPoint', 'prototypeDevice',
  'prototypeBackgroundColor', 'prototypeTextInput', 'prototypeCursor', 'scrollDirection', 'scrollBehavior',
  'prototypeScrollbar', 'prototypeScrollbarColor', 'prototypeScrollbarWidth', 'overlayPositionType',
  'overlayBackgroundAppearance', 'overlayBackgroundInteraction', 'overlayEdgeBehavior', 'overlayFitWindow',
  'overlayStack', 'internalOnly', 'documentColorProfile', 'backgroundColor', 'backgroundOpacity',
  'backgroundEnabled', 'thumbnailInfo', 'librarySubscriptions', 'pluginData', 'pluginRelaunchData', 'editInfo',
  'sectionStatusInfo', 'annotations', 'annotationCategories', 'annotationMeasurements', 'editScopeInfo',
  'easingData', 'backingAnimationPresetId', 'timelineOffset', 'timelineDuration', 'timelineOffsetVar',
  'timelineDurationVar', 'timelineDefinitions', 'timelineAssignments', 'timelineDefId',
  'keyframeBindingLocation', 'keyframeOperation', 'keyframeTimeUs', 'keyframeValue', 'animationPresets',
  'animationStyleBindingId', 'styleAnimation', 'styleIdsForAnimation', 'motionTransform',
  'motionTransformOrigin', 'transform3D', 'transform3DPerspective', 'scene3DPerspective', 'stackLayoutVersion',
  'booleanOperationVersion', 'placeholder544', 'placeholder545', 'placeholder552', 'placeholder553',
  'placeholder555', 'placeholder556', 'placeholder566', 'placeholder574', 'placeholder580', 'placeholder582',
  'placeholder583', 'placeholder586', 'placeholder587', 'placeholder594', 'trackLoopMode',
  'linkMotionScaleAspectRatio', 'motionPathBezierHandles', 'interpolationColorSpace', 'interpolationHueMethod',
  'timelineKeyframeSnappingFps', 'quantizeTimelinePlayback', 'audioFills', 'audioTracks',
  'textElementDelayBehaviour', 'audioBeatAnalyses', 'textLanguage'])
function writeNodeChangeField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeGUID(b, v); break
    case 1: b.writeByte(2); writeNodePhase(b, v); break
    case 2: b.writeByte(3); writeNodeType(b, v); break
    case 3: b.writeByte(4); b.writeString(v); break
    case 4: b.writeByte(5); writeParentIndex(b, v); break
    case 5: b.writeByte(6); writeMatrix(b, v); break
    case 6: b.writeByte(7); writeVector(b, v); break
    case 7: b.writeByte(8); b.writeBool(v); break
    case 8: b.writeByte(9); b.writeFloat(v); break
    case 9: b.writeByte(10); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePaint(b, list[i]) }; break
    case 10: b.writeByte(11); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePaint(b, list[i]) }; break
    case 11: b.writeByte(12); b.writeFloat(v); break
    case 12: b.writeByte(13); writeStrokeAlign(b, v); break
    case 13: b.writeByte(14); b.writeFloat(v); break
    case 14: b.writeByte(15); writeTextData(b, v); break
    case 15: b.writeByte(16); writeFontName(b, v); break
    case 16: b.writeByte(19); b.writeFloat(v); break
    case 17: b.writeByte(20); b.writeUint(v); break
    case 18: b.writeByte(21); writeGUIDPath(b, v); break
    case 19: b.writeByte(22); writeGUID(b, v); break
    case 20: b.writeByte(23); writeSymbolData(b, v); break
    case 21: b.writeByte(24); writeDerivedTextData(b, v); break
    case 22: b.writeByte(25); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) }; break
    case 23: b.writeByte(26); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePath(b, list[i]) }; break
    case 24: b.writeByte(27); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePath(b, list[i]) }; break
    case 25: b.writeByte(28); writeBlendMode(b, v); break
    case 26: b.writeByte(29); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeEffect(b, list[i]) }; break
    case 27: b.writeByte(30); writeVectorData(b, v); break
    case 28: b.writeByte(31); writeStackMode(b, v); break
    case 29: b.writeByte(32); b.writeFloat(v); break
    case 30: b.writeByte(33); b.writeFloat(v); break
    case 31: b.writeByte(34); b.writeFloat(v); break
    case 32: b.writeByte(35); b.writeFloat(v); break
    case 33: b.writeByte(36); b.writeFloat(v); break
    case 34: b.writeByte(37); writeStackSize(b, v); break
    case 35: b.writeByte(38); writeStackSize(b, v); break
    case 36: b.writeByte(39); writeStackJustify(b, v); break
    case 37: b.writeByte(40); writeStackAlign(b, v); break
    case 38: b.writeByte(41); b.writeFloat(v); break
    case 39: b.writeByte(42); writeStackCounterAlign(b, v); break
    case 40: b.writeByte(43); writeStackPositioning(b, v); break
    case 41: b.writeByte(44); b.writeBool(v); break
    case 42: b.writeByte(45); b.writeBool(v); break
    case 43: b.writeByte(46); writeConstraintType(b, v); break
    case 44: b.writeByte(47); writeConstraintType(b, v); break
    case 45: b.writeByte(48); writeNumber(b, v); break
    case 46: b.writeByte(49); writeNumber(b, v); break
    case 47: b.writeByte(50); writeTextAutoResize(b, v); break
    case 48: b.writeByte(51); writeTextAlignHorizontal(b, v); break
    case 49: b.writeByte(52); writeTextAlignVertical(b, v); break
    case 50: b.writeByte(105); b.writeBool(v); break
    case 51: b.writeByte(107); writeGUID(b, v); break
    case 52: b.writeByte(111); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeComponentPropAssignment(b, list[i]) }; break
    case 53: b.writeByte(113); writeVariableDataMap(b, v); break
    case 54: b.writeByte(115); writeStyleId(b, v); break
    case 55: b.writeByte(117); writeStyleId(b, v); break
    case 56: b.writeByte(123); writeStyleId(b, v); break
    case 57: b.writeByte(125); writeStyleId(b, v); break
    case 58: b.writeByte(126); b.writeBool(v); break
    case 59: b.writeByte(127); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeUint(list[i]) }; break
    case 60: b.writeUint(128); b.writeBool(v); break
    case 61: b.writeUint(129); writeStyleId(b, v); break
    case 62: b.writeUint(130); b.writeFloat(v); break
    case 63: b.writeUint(131); b.writeFloat(v); break
    case 64: b.writeUint(132); b.writeFloat(v); break
    case 65: b.writeUint(133); b.writeFloat(v); break
    case 66: b.writeUint(134); b.writeFloat(v); break
    case 67: b.writeUint(135); b.writeUint(v); break
    case 68: b.writeUint(136); writeStrokeCap(b, v); break
    case 69: b.writeUint(137); writeStrokeJoin(b, v); break
    case 70: b.writeUint(138); b.writeFloat(v); break
    case 71: b.writeUint(141); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeFloat(list[i]) }; break
    case 72: b.writeUint(142); b.writeFloat(v); break
    case 73: b.writeUint(143); b.writeFloat(v); break
    case 74: b.writeUint(145); b.writeFloat(v); break
    case 75: b.writeUint(146); b.writeFloat(v); break
    case 76: b.writeUint(147); b.writeBool(v); break
    case 77: b.writeUint(148); b.writeBool(v); break
    case 78: b.writeUint(149); writeMaskType(b, v); break
    case 79: b.writeUint(151); b.writeBool(v); break
    case 80: b.writeUint(159); writeArcData(b, v); break
    case 81: b.writeUint(160); b.writeFloat(v); break
    case 82: b.writeUint(163); b.writeUint(v); break
    case 83: b.writeUint(165); writeOptionalVector(b, v); break
    case 84: b.writeUint(171); writeBooleanOperation(b, v); break
    case 85: b.writeUint(174); writeVertexMirroring(b, v); break
    case 86: b.writeUint(184); b.writeFloat(v); break
    case 87: b.writeUint(186); writeStackCounterAlignContent(b, v); break
    case 88: b.writeUint(195); writeStackWrap(b, v); break
    case 89: b.writeUint(196); b.writeBool(v); break
    case 90: b.writeUint(198); b.writeBool(v); break
    case 91: b.writeUint(199); writeOptionalVector(b, v); break
    case 92: b.writeUint(200); writeOptionalVector(b, v); break
    case 93: b.writeUint(201); writeGUIDPositionMap(b, v); break
    case 94: b.writeUint(202); writeGUIDPositionMap(b, v); break
    case 95: b.writeUint(203); writeGUIDGridTrackSizeMap(b, v); break
    case 96: b.writeUint(204); writeGUIDGridTrackSizeMap(b, v); break
    case 97: b.writeUint(205); b.writeFloat(v); break
    case 98: b.writeUint(206); b.writeFloat(v); break
    case 99: b.writeUint(209); writeGUID(b, v); break
    case 100: b.writeUint(210); writeGUID(b, v); break
    case 101: b.writeUint(213); b.writeUint(v); break
    case 102: b.writeUint(215); b.writeUint(v); break
    case 103: b.writeUint(216); writeGridAutoTracks(b, v); break
    case 104: b.writeUint(218); b.writeBool(v); break
    case 105: b.writeUint(219); b.writeFloat(v); break
    case 106: b.writeUint(221); b.writeFloat(v); break
    case 107: b.writeUint(223); b.writeFloat(v); break
    case 108: b.writeUint(225); writeTextTruncation(b, v); break
    case 109: b.writeUint(226); b.writeInt(v); break
    case 110: b.writeUint(229); writeTextCase(b, v); break
    case 111: b.writeUint(230); writeTextDecoration(b, v); break
    case 112: b.writeUint(231); writeTextDecorationStyle(b, v); break
    case 113: b.writeUint(232); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePaint(b, list[i]) }; break
    case 114: b.writeUint(233); b.writeBool(v); break
    case 115: b.writeUint(234); writeNumber(b, v); break
    case 116: b.writeUint(235); writeNumber(b, v); break
    case 117: b.writeUint(236); writeTextWrapStyle(b, v); break
    case 118: b.writeUint(237); writeLeadingTrim(b, v); break
    case 119: b.writeUint(238); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeFontVariation(b, list[i]) }; break
    case 120: b.writeUint(248); b.writeBool(v); break
    case 121: b.writeUint(249); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeString(list[i]) }; break
    case 122: b.writeUint(256); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeString(list[i]) }; break
    case 123: b.writeUint(260); writeFontVariantNumericFigure(b, v); break
    case 124: b.writeUint(261); writeFontVariantNumericSpacing(b, v); break
    case 125: b.writeUint(264); writeFontVariantNumericFraction(b, v); break
    case 126: b.writeUint(266); b.writeBool(v); break
    case 127: b.writeUint(267); b.writeBool(v); break
    case 128: b.writeUint(268); b.writeUint(v); break
    case 129: b.writeUint(269); b.writeUint(v); break
    case 130: b.writeUint(271); b.writeUint(v); break
    case 131: b.writeUint(279); writeHyperlink(b, v); break
    case 132: b.writeUint(280); writeTextPathStart(b, v); break
    case 133: b.writeUint(283); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeLayoutGrid(b, list[i]) }; break
    case 134: b.writeUint(294); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGuide(b, list[i]) }; break
    case 135: b.writeUint(295); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeExportSettings(b, list[i]) }; break
    case 136: b.writeUint(296); writeVideoPlayback(b, v); break
    case 137: b.writeUint(297); writeGUID(b, v); break
    case 138: b.writeUint(298); writeBrushType(b, v); break
    case 139: b.writeUint(299); writeScatterStrokeSettings(b, v); break
    case 140: b.writeUint(300); writeStretchStrokeSettings(b, v); break
    case 141: b.writeUint(305); writeDynamicStrokeSettings(b, v); break
    case 142: b.writeUint(312); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableWidthPoint(b, list[i]) }; break
    case 143: b.writeUint(313); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeTransformModifier(b, list[i]) }; break
    case 144: b.writeUint(314); b.writeBool(v); break
    case 145: b.writeUint(315); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeComponentPropDef(b, list[i]) }; break
    case 146: b.writeUint(316); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeComponentPropRef(b, list[i]) }; break
    case 147: b.writeUint(317); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariantPropSpec(b, list[i]) }; break
    case 148: b.writeUint(318); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeStateGroupPropertyValueOrder(b, list[i]) }; break
    case 149: b.writeUint(319); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeSymbolLink(b, list[i]) }; break
    case 150: b.writeUint(320); b.writeBool(v); break
    case 151: b.writeUint(321); b.writeBool(v); break
    case 152: b.writeUint(322); b.writeBool(v); break
    case 153: b.writeUint(323); writeSlotContentId(b, v); break
    case 154: b.writeUint(324); b.writeUint(v); break
    case 155: b.writeUint(325); writeSymbolId(b, v); break
    case 156: b.writeUint(326); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeInstanceOverrideStash(b, list[i]) }; break
    case 157: b.writeUint(330); b.writeString(v); break
    case 158: b.writeUint(331); b.writeString(v); break
    case 159: b.writeUint(332); b.writeString(v); break
    case 160: b.writeUint(333); b.writeString(v); break
    case 161: b.writeUint(334); b.writeString(v); break
    case 162: b.writeUint(335); b.writeString(v); break
    case 163: b.writeUint(336); writeLibraryMoveInfo(b, v); break
    case 164: b.writeUint(337); b.writeString(v); break
    case 165: b.writeUint(339); b.writeBool(v); break
    case 166: b.writeUint(342); b.writeBool(v); break
    case 167: b.writeUint(343); b.writeBool(v); break
    case 168: b.writeUint(349); b.writeString(v); break
    case 169: b.writeUint(351); b.writeString(v); break
    case 170: b.writeUint(353); writeStyleType(b, v); break
    case 171: b.writeUint(355); writeVariableSetID(b, v); break
    case 172: b.writeUint(358); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableSetMode(b, list[i]) }; break
    case 173: b.writeUint(359); writeVariableResolvedDataType(b, v); break
    case 174: b.writeUint(365); writeVariableDataValues(b, v); break
    case 175: b.writeUint(369); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableScope(b, list[i]) }; break
    case 176: b.writeUint(374); writeVariableID(b, v); break
    case 177: b.writeUint(375); writeVariableModeBySetMap(b, v); break
    case 178: b.writeUint(376); writeCodeSyntaxMap(b, v); break
    case 179: b.writeUint(380); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePrototypeInteraction(b, list[i]) }; break
    case 180: b.writeUint(384); writePrototypeStartingPoint(b, v); break
    case 181: b.writeUint(395); writePrototypeDevice(b, v); break
    case 182: b.writeUint(396); writeColor(b, v); break
    case 183: b.writeUint(411); writePrototypeTextInput(b, v); break
    case 184: b.writeUint(412); writePrototypeCursor(b, v); break
    case 185: b.writeUint(413); writeScrollDirection(b, v); break
    case 186: b.writeUint(415); writeScrollBehavior(b, v); break
    case 187: b.writeUint(416); b.writeBool(v); break
    case 188: b.writeUint(423); writeColor(b, v); break
    case 189: b.writeUint(424); b.writeFloat(v); break
    case 190: b.writeUint(425); writeOverlayPositionType(b, v); break
    case 191: b.writeUint(432); writeOverlayBackgroundAppearance(b, v); break
    case 192: b.writeUint(435); writeOverlayBackgroundInteraction(b, v); break
    case 193: b.writeUint(436); writeOverlayEdgeBehavior(b, v); break
    case 194: b.writeUint(437); writeOverlayFitWindow(b, v); break
    case 195: b.writeUint(438); writeOverlayStack(b, v); break
    case 196: b.writeUint(439); b.writeBool(v); break
    case 197: b.writeUint(440); writeDocumentColorProfile(b, v); break
    case 198: b.writeUint(441); writeColor(b, v); break
    case 199: b.writeUint(442); b.writeFloat(v); break
    case 200: b.writeUint(445); b.writeBool(v); break
    case 201: b.writeUint(446); writeThumbnailInfo(b, v); break
    case 202: b.writeUint(447); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeLibrarySubscription(b, list[i]) }; break
    case 203: b.writeUint(448); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePluginData(b, list[i]) }; break
    case 204: b.writeUint(449); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePluginRelaunchData(b, list[i]) }; break
    case 205: b.writeUint(450); writeEditInfo(b, v); break
    case 206: b.writeUint(452); writeSectionStatusInfo(b, v); break
    case 207: b.writeUint(453); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAnnotation(b, list[i]) }; break
    case 208: b.writeUint(455); writeAnnotationCategories(b, v); break
    case 209: b.writeUint(463); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAnnotationMeasurement(b, list[i]) }; break
    case 210: b.writeUint(464); writeEditScopeInfo(b, v); break
    case 211: b.writeUint(466); writeEasingData(b, v); break
    case 212: b.writeUint(474); writeAnimationPresetId(b, v); break
    case 213: b.writeUint(475); b.writeInt64(v); break
    case 214: b.writeUint(476); b.writeInt64(v); break
    case 215: b.writeUint(477); writeVariableData(b, v); break
    case 216: b.writeUint(482); writeVariableData(b, v); break
    case 217: b.writeUint(483); writeTimelineDefinitionsMap(b, v); break
    case 218: b.writeUint(488); writeTimelineAssignmentsMap(b, v); break
    case 219: b.writeUint(495); writeGUID(b, v); break
    case 220: b.writeUint(505); writeNodeContentsKeyframeBindingLocation(b, v); break
    case 221: b.writeUint(506); writeKeyframeOperation(b, v); break
    case 222: b.writeUint(507); b.writeInt64(v); break
    case 223: b.writeUint(508); writeKeyframeValueData(b, v); break
    case 224: b.writeUint(509); writeAnimationPresets(b, v); break
    case 225: b.writeUint(510); writeGUID(b, v); break
    case 226: b.writeUint(511); writeStyleAnimation(b, v); break
    case 227: b.writeUint(512); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeStyleIdForAnimation(b, list[i]) }; break
    case 228: b.writeUint(513); writeTRSSTransform2D(b, v); break
    case 229: b.writeUint(514); writeTransformOrigin(b, v); break
    case 230: b.writeUint(521); writeRotation3D(b, v); break
    case 231: b.writeUint(523); b.writeFloat(v); break
    case 232: b.writeUint(535); b.writeFloat(v); break
    case 233: b.writeUint(542); b.writeUint(v); break
    case 234: b.writeUint(543); b.writeUint(v); break
    case 235: b.writeUint(544); b.writeBytes(v); break
    case 236: b.writeUint(545); b.writeBytes(v); break
    case 237: b.writeUint(552); b.writeBytes(v); break
    case 238: b.writeUint(553); b.writeBytes(v); break
    case 239: b.writeUint(555); b.writeBytes(v); break
    case 240: b.writeUint(556); b.writeBytes(v); break
    case 241: b.writeUint(566); b.writeBytes(v); break
    case 242: b.writeUint(574); b.writeBytes(v); break
    case 243: b.writeUint(580); b.writeBytes(v); break
    case 244: b.writeUint(582); b.writeBytes(v); break
    case 245: b.writeUint(583); b.writeBytes(v); break
    case 246: b.writeUint(586); b.writeBytes(v); break
    case 247: b.writeUint(587); b.writeBytes(v); break
    case 248: b.writeUint(594); b.writeBytes(v); break
    case 249: b.writeUint(591); writeTrackLoopMode(b, v); break
    case 250: b.writeUint(597); b.writeBool(v); break
    case 251: b.writeUint(598); writeBezierHandles(b, v); break
    case 252: b.writeUint(599); writeInterpolationColorSpace(b, v); break
    case 253: b.writeUint(600); writeInterpolationHueMethod(b, v); break
    case 254: b.writeUint(601); writeFrameRate(b, v); break
    case 255: b.writeUint(602); b.writeBool(v); break
    case 256: b.writeUint(603); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAudioFill(b, list[i]) }; break
    case 257: b.writeUint(605); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAudioTrack(b, list[i]) }; break
    case 258: b.writeUint(610); writeTextElementDelayBehaviour(b, v); break
    case 259: b.writeUint(613); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAudioBeatAnalysis(b, list[i]) }; break
    case 260: b.writeUint(1000); b.writeString(v); break
  }
}
function writeNodeChange(b: ByteBuffer, m: T.NodeChange) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.NodeChange]
    if (v == null) continue
    const place = NodeChange_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, NodeChange_places, writeNodeChangeField)
      break
    }
    last = place
    writeNodeChangeField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeNodeChange(value: T.NodeChange): Uint8Array
export function encodeNodeChange(value: T.NodeChange, buffer: ByteBuffer): void
export function encodeNodeChange(value: T.NodeChange, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeNodeChange(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeNodeChange(source: Uint8Array | ByteBuffer): T.NodeChange {
  return readNodeChange(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readColor(b: ByteBuffer): T.Color {
  return {
    r: b.readFloat(),
    g: b.readFloat(),
    b: b.readFloat(),
    a: b.readFloat(),
  }
}
holdAnyNumber({ r: '', g: '', b: '', a: '' })
function writeColor(b: ByteBuffer, m: T.Color) {
  if (m.r == null) missing('r'); b.writeFloat(m.r)
  if (m.g == null) missing('g'); b.writeFloat(m.g)
  if (m.b == null) missing('b'); b.writeFloat(m.b)
  if (m.a == null) missing('a'); b.writeFloat(m.a)
}
export function encodeColor(value: T.Color): Uint8Array
export function encodeColor(value: T.Color, buffer: ByteBuffer): void
export function encodeColor(value: T.Color, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeColor(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeColor(source: Uint8Array | ByteBuffer): T.Color {
  return readColor(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVector(b: ByteBuffer): T.Vector {
  return {
    x: b.readFloat(),
    y: b.readFloat(),
  }
}
holdAnyNumber({ x: '', y: '' })
function writeVector(b: ByteBuffer, m: T.Vector) {
  if (m.x == null) missing('x'); b.writeFloat(m.x)
  if (m.y == null) missing('y'); b.writeFloat(m.y)
}
export function encodeVector(value: T.Vector): Uint8Array
export function encodeVector(value: T.Vector, buffer: ByteBuffer): void
export function encodeVector(value: T.Vector, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVector(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVector(source: Uint8Array | ByteBuffer): T.Vector {
  return readVector(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readRect(b: ByteBuffer): T.Rect {
  return {
    x: b.readFloat(),
    y: b.readFloat(),
    w: b.readFloat(),
    h: b.readFloat(),
  }
}
holdAnyNumber({ x: '', y: '', w: '', h: '' })
function writeRect(b: ByteBuffer, m: T.Rect) {
  if (m.x == null) missing('x'); b.writeFloat(m.x)
  if (m.y == null) missing('y'); b.writeFloat(m.y)
  if (m.w == null) missing('w'); b.writeFloat(m.w)
  if (m.h == null) missing('h'); b.writeFloat(m.h)
}
export function encodeRect(value: T.Rect): Uint8Array
export function encodeRect(value: T.Rect, buffer: ByteBuffer): void
export function encodeRect(value: T.Rect, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeRect(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeRect(source: Uint8Array | ByteBuffer): T.Rect {
  return readRect(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readMatrix(b: ByteBuffer): T.Matrix {
  return {
    m00: b.readFloat(),
    m01: b.readFloat(),
    m02: b.readFloat(),
    m10: b.readFloat(),
    m11: b.readFloat(),
    m12: b.readFloat(),
  }
}
holdAnyNumber({ m00: '', m01: '', m02: '', m10: '', m11: '', m12: '' })
function writeMatrix(b: ByteBuffer, m: T.Matrix) {
  if (m.m00 == null) missing('m00'); b.writeFloat(m.m00)
  if (m.m01 == null) missing('m01'); b.writeFloat(m.m01)
  if (m.m02 == null) missing('m02'); b.writeFloat(m.m02)
  if (m.m10 == null) missing('m10'); b.writeFloat(m.m10)
  if (m.m11 == null) missing('m11'); b.writeFloat(m.m11)
  if (m.m12 == null) missing('m12'); b.writeFloat(m.m12)
}
export function encodeMatrix(value: T.Matrix): Uint8Array
export function encodeMatrix(value: T.Matrix, buffer: ByteBuffer): void
export function encodeMatrix(value: T.Matrix, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeMatrix(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeMatrix(source: Uint8Array | ByteBuffer): T.Matrix {
  return readMatrix(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readNumber(b: ByteBuffer): T.Number {
  return {
    value: b.readFloat(),
    units: NumberUnits_names[b.readUint()]!,
  }
}
holdAnyNumber({ value: '', units: '' })
function writeNumber(b: ByteBuffer, m: T.Number) {
  if (m.value == null) missing('value'); b.writeFloat(m.value)
  if (m.units == null) missing('units'); writeNumberUnits(b, m.units)
}
export function encodeNumber(value: T.Number): Uint8Array
export function encodeNumber(value: T.Number, buffer: ByteBuffer): void
export function encodeNumber(value: T.Number, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeNumber(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeNumber(source: Uint8Array | ByteBuffer): T.Number {
  return readNumber(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readOptionalVector(b: ByteBuffer): T.OptionalVector {
  const r: T.OptionalVector = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.value = readVector(b); break
      default:
        invalidMessage(b, 'OptionalVector')
    }
  }
}
function writeOptionalVector(b: ByteBuffer, m: T.OptionalVector) {
  if (m.value != null) { b.writeByte(1); writeVector(b, m.value) }
  b.writeByte(0)
}
export function encodeOptionalVector(value: T.OptionalVector): Uint8Array
export function encodeOptionalVector(value: T.OptionalVector, buffer: ByteBuffer): void
export function encodeOptionalVector(value: T.OptionalVector, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeOptionalVector(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeOptionalVector(source: Uint8Array | ByteBuffer): T.OptionalVector {
  return readOptionalVector(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDPath(b: ByteBuffer): T.GUIDPath {
  const r: T.GUIDPath = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(2); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUID(b); r.guids = list; break }
      default:
        invalidMessage(b, 'GUIDPath')
    }
  }
}
function writeGUIDPath(b: ByteBuffer, m: T.GUIDPath) {
  if (m.guids != null) { b.writeByte(1); { const list = m.guids; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUID(b, list[i]) } }
  b.writeByte(0)
}
export function encodeGUIDPath(value: T.GUIDPath): Uint8Array
export function encodeGUIDPath(value: T.GUIDPath, buffer: ByteBuffer): void
export function encodeGUIDPath(value: T.GUIDPath, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDPath(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDPath(source: Uint8Array | ByteBuffer): T.GUIDPath {
  return readGUIDPath(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPath(b: ByteBuffer): T.Path {
  const r: T.Path = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = WindingRule_names[b.readUint()]; if (v !== undefined) r.windingRule = v; break }
      case 2:
        r.commandsBlob = b.readUint(); break
      case 3:
        r.styleID = b.readUint(); break
      default:
        invalidMessage(b, 'Path')
    }
  }
}
function writePath(b: ByteBuffer, m: T.Path) {
  if (m.windingRule != null) { b.writeByte(1); writeWindingRule(b, m.windingRule) }
  if (m.commandsBlob != null) { b.writeByte(2); b.writeUint(m.commandsBlob) }
  if (m.styleID != null) { b.writeByte(3); b.writeUint(m.styleID) }
  b.writeByte(0)
}
export function encodePath(value: T.Path): Uint8Array
export function encodePath(value: T.Path, buffer: ByteBuffer): void
export function encodePath(value: T.Path, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePath(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePath(source: Uint8Array | ByteBuffer): T.Path {
  return readPath(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVectorData(b: ByteBuffer): T.VectorData {
  b.enter()
  const r: T.VectorData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.vectorNetworkBlob = b.readUint(); break
      case 2:
        r.normalizedSize = readVector(b); break
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.styleOverrideTable = list; break }
      default:
        invalidMessage(b, 'VectorData')
    }
  }
}
function writeVectorData(b: ByteBuffer, m: T.VectorData) {
  b.enter()
  if (m.vectorNetworkBlob != null) { b.writeByte(1); b.writeUint(m.vectorNetworkBlob) }
  if (m.normalizedSize != null) { b.writeByte(2); writeVector(b, m.normalizedSize) }
  if (m.styleOverrideTable != null) { b.writeByte(3); { const list = m.styleOverrideTable; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeVectorData(value: T.VectorData): Uint8Array
export function encodeVectorData(value: T.VectorData, buffer: ByteBuffer): void
export function encodeVectorData(value: T.VectorData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVectorData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVectorData(source: Uint8Array | ByteBuffer): T.VectorData {
  return readVectorData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readArcData(b: ByteBuffer): T.ArcData {
  const r: T.ArcData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.startingAngle = b.readFloat(); break
      case 2:
        r.endingAngle = b.readFloat(); break
      case 3:
        r.innerRadius = b.readFloat(); break
      default:
        invalidMessage(b, 'ArcData')
    }
  }
}
function writeArcData(b: ByteBuffer, m: T.ArcData) {
  if (m.startingAngle != null) { b.writeByte(1); b.writeFloat(m.startingAngle) }
  if (m.endingAngle != null) { b.writeByte(2); b.writeFloat(m.endingAngle) }
  if (m.innerRadius != null) { b.writeByte(3); b.writeFloat(m.innerRadius) }
  b.writeByte(0)
}
export function encodeArcData(value: T.ArcData): Uint8Array
export function encodeArcData(value: T.ArcData, buffer: ByteBuffer): void
export function encodeArcData(value: T.ArcData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeArcData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeArcData(source: Uint8Array | ByteBuffer): T.ArcData {
  return readArcData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readColorStop(b: ByteBuffer): T.ColorStop {
  return {
    color: readColor(b),
    position: b.readFloat(),
  }
}
holdAnyNumber({ color: '', position: '' })
function writeColorStop(b: ByteBuffer, m: T.ColorStop) {
  if (m.color == null) missing('color'); writeColor(b, m.color)
  if (m.position == null) missing('position'); b.writeFloat(m.position)
}
export function encodeColorStop(value: T.ColorStop): Uint8Array
export function encodeColorStop(value: T.ColorStop, buffer: ByteBuffer): void
export function encodeColorStop(value: T.ColorStop, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeColorStop(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeColorStop(source: Uint8Array | ByteBuffer): T.ColorStop {
  return readColorStop(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readColorStopVar(b: ByteBuffer): T.ColorStopVar {
  b.enter()
  const r: T.ColorStopVar = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.color = readColor(b); break
      case 2:
        r.colorVar = readVariableData(b); break
      case 3:
        r.position = b.readFloat(); break
      default:
        invalidMessage(b, 'ColorStopVar')
    }
  }
}
function writeColorStopVar(b: ByteBuffer, m: T.ColorStopVar) {
  b.enter()
  if (m.color != null) { b.writeByte(1); writeColor(b, m.color) }
  if (m.colorVar != null) { b.writeByte(2); writeVariableData(b, m.colorVar) }
  if (m.position != null) { b.writeByte(3); b.writeFloat(m.position) }
  b.writeByte(0)
  b.leave()
}
export function encodeColorStopVar(value: T.ColorStopVar): Uint8Array
export function encodeColorStopVar(value: T.ColorStopVar, buffer: ByteBuffer): void
export function encodeColorStopVar(value: T.ColorStopVar, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeColorStopVar(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeColorStopVar(source: Uint8Array | ByteBuffer): T.ColorStopVar {
  return readColorStopVar(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readImage(b: ByteBuffer): T.Image {
  const r: T.Image = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.hash = b.readBytes(); break
      case 2:
        r.name = b.readString(); break
      case 3:
        r.dataBlob = b.readUint(); break
      default:
        invalidMessage(b, 'Image')
    }
  }
}
function writeImage(b: ByteBuffer, m: T.Image) {
  if (m.hash != null) { b.writeByte(1); b.writeBytes(m.hash) }
  if (m.name != null) { b.writeByte(2); b.writeString(m.name) }
  if (m.dataBlob != null) { b.writeByte(3); b.writeUint(m.dataBlob) }
  b.writeByte(0)
}
export function encodeImage(value: T.Image): Uint8Array
export function encodeImage(value: T.Image, buffer: ByteBuffer): void
export function encodeImage(value: T.Image, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeImage(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeImage(source: Uint8Array | ByteBuffer): T.Image {
  return readImage(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPaintFilterMessage(b: ByteBuffer): T.PaintFilterMessage {
  const r: T.PaintFilterMessage = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.tint = b.readFloat(); break
      case 2:
        r.shadows = b.readFloat(); break
      case 3:
        r.highlights = b.readFloat(); break
      case 4:
        r.detail = b.readFloat(); break
      case 5:
        r.exposure = b.readFloat(); break
      case 6:
        r.vignette = b.readFloat(); break
      case 7:
        r.temperature = b.readFloat(); break
      case 8:
        r.vibrance = b.readFloat(); break
      case 9:
        r.contrast = b.readFloat(); break
      case 10:
        r.brightness = b.readFloat(); break
      default:
        invalidMessage(b, 'PaintFilterMessage')
    }
  }
}
function writePaintFilterMessage(b: ByteBuffer, m: T.PaintFilterMessage) {
  if (m.tint != null) { b.writeByte(1); b.writeFloat(m.tint) }
  if (m.shadows != null) { b.writeByte(2); b.writeFloat(m.shadows) }
  if (m.highlights != null) { b.writeByte(3); b.writeFloat(m.highlights) }
  if (m.detail != null) { b.writeByte(4); b.writeFloat(m.detail) }
  if (m.exposure != null) { b.writeByte(5); b.writeFloat(m.exposure) }
  if (m.vignette != null) { b.writeByte(6); b.writeFloat(m.vignette) }
  if (m.temperature != null) { b.writeByte(7); b.writeFloat(m.temperature) }
  if (m.vibrance != null) { b.writeByte(8); b.writeFloat(m.vibrance) }
  if (m.contrast != null) { b.writeByte(9); b.writeFloat(m.contrast) }
  if (m.brightness != null) { b.writeByte(10); b.writeFloat(m.brightness) }
  b.writeByte(0)
}
export function encodePaintFilterMessage(value: T.PaintFilterMessage): Uint8Array
export function encodePaintFilterMessage(value: T.PaintFilterMessage, buffer: ByteBuffer): void
export function encodePaintFilterMessage(value: T.PaintFilterMessage, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePaintFilterMessage(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePaintFilterMessage(source: Uint8Array | ByteBuffer): T.PaintFilterMessage {
  return readPaintFilterMessage(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

const PaintRecord = plainObjects(function (this: Record<string, number>, fill: boolean) {
  if (fill) { this.f0 = 0; this.f1 = 0; this.f2 = 0; this.f3 = 0; this.f4 = 0; this.f5 = 0 }
})
function readPaint(b: ByteBuffer): T.Paint {
  b.enter()
  const r: T.Paint = new PaintRecord(false)
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = PaintType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.color = readColor(b); break
      case 3:
        r.opacity = b.readFloat(); break
      case 4:
        r.visible = b.readBool(); break
      case 5:
        { const v = BlendMode_names[b.readUint()]; if (v !== undefined) r.blendMode = v; break }
      case 6:
        { const n = b.readCount(5); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readColorStop(b); r.stops = list; break }
      case 7:
        r.transform = readMatrix(b); break
      case 8:
        r.image = readImage(b); break
      case 9:
        r.imageThumbnail = readImage(b); break
      case 10:
        { const v = ImageScaleMode_names[b.readUint()]; if (v !== undefined) r.imageScaleMode = v; break }
      case 11:
        r.rotation = b.readFloat(); break
      case 12:
        r.scale = b.readFloat(); break
      case 14:
        r.paintFilter = readPaintFilterMessage(b); break
      case 19:
        r.originalImageWidth = b.readUint(); break
      case 20:
        r.originalImageHeight = b.readUint(); break
      case 21:
        r.colorVar = readVariableData(b); break
      case 23:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readColorStopVar(b); r.stopsVar = list; break }
      case 25:
        r.thumbHash = b.readBytes(); break
      case 38:
        r.opacityVar = readVariableData(b); break
      case 18:
        r.video = readVideo(b); break
      case 26:
        r.sourceNodeId = readGUID(b); break
      case 27:
        r.spacing = b.readFloat(); break
      case 28:
        { const v = PatternTileType_names[b.readUint()]; if (v !== undefined) r.patternTileType = v; break }
      case 29:
        { const v = PatternAlignment_names[b.readUint()]; if (v !== undefined) r.verticalAlignment = v; break }
      case 30:
        { const v = PatternAlignment_names[b.readUint()]; if (v !== undefined) r.horizontalAlignment = v; break }
      case 34:
        { const v = NoiseType_names[b.readUint()]; if (v !== undefined) r.noiseType = v; break }
      case 35:
        r.density = b.readFloat(); break
      case 36:
        r.noiseSize = readVector(b); break
      case 37:
        r.patternSpacing = readVector(b); break
      case 39:
        r.customEffectId = readCodeComponentId(b); break
      case 40:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readComponentPropAssignment(b); r.componentPropAssignments = list; break }
      case 44:
        r.authoredColor = readAuthoredColor(b); break
      case 45:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAuthoredColorStop(b); r.authoredStops = list; break }
      case 41:
        { const v = InterpolationColorSpace_names[b.readUint()]; if (v !== undefined) r.interpolationColorSpace = v; break }
      case 42:
        { const v = InterpolationHueMethod_names[b.readUint()]; if (v !== undefined) r.interpolationHueMethod = v; break }
      case 16:
        r.animatedImage = readImage(b); break
      case 17:
        r.animationFrame = b.readUint(); break
      case 47:
        r.videoFillPlayback = readVideoFillPlayback(b); break
      default:
        if (id > 47) invalidMessage(b, 'Paint')
        b.readByte() // retired
    }
  }
}
const Paint_places = new FieldPlaces(['type', 'color', 'opacity', 'visible', 'blendMode', 'stops', 'transform', 'image', 'imageThumbnail',
  'imageScaleMode', 'rotation', 'scale', 'paintFilter', 'originalImageWidth', 'originalImageHeight', 'colorVar',
  'stopsVar', 'thumbHash', 'opacityVar', 'video', 'sourceNodeId', 'spacing', 'patternTileType',
  'verticalAlignment', 'horizontalAlignment', 'noiseType', 'density', 'noiseSize', 'patternSpacing',
  'customEffectId', 'componentPropAssignments', 'authoredColor', 'authoredStops', 'interpolationColorSpace',
  'interpolationHueMethod', 'animatedImage', 'animationFrame', 'videoFillPlayback'])
function writePaintField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writePaintType(b, v); break
    case 1: b.writeByte(2); writeColor(b, v); break
    case 2: b.writeByte(3); b.writeFloat(v); break
    case 3: b.writeByte(4); b.writeBool(v); break
    case 4: b.writeByte(5); writeBlendMode(b, v); break
    case 5: b.writeByte(6); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeColorStop(b, list[i]) }; break
    case 6: b.writeByte(7); writeMatrix(b, v); break
    case 7: b.writeByte(8); writeImage(b, v); break
    case 8: b.writeByte(9); writeImage(b, v); break
    case 9: b.writeByte(10); writeImageScaleMode(b, v); break
    case 10: b.writeByte(11); b.writeFloat(v); break
    case 11: b.writeByte(12); b.writeFloat(v); break
    case 12: b.writeByte(14); writePaintFilterMessage(b, v); break
    case 13: b.writeByte(19); b.writeUint(v); break
    case 14: b.writeByte(20); b.writeUint(v); break
    case 15: b.writeByte(21); writeVariableData(b, v); break
    case 16: b.writeByte(23); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeColorStopVar(b, list[i]) }; break
    case 17: b.writeByte(25); b.writeBytes(v); break
    case 18: b.writeByte(38); writeVariableData(b, v); break
    case 19: b.writeByte(18); writeVideo(b, v); break
    case 20: b.writeByte(26); writeGUID(b, v); break
    case 21: b.writeByte(27); b.writeFloat(v); break
    case 22: b.writeByte(28); writePatternTileType(b, v); break
    case 23: b.writeByte(29); writePatternAlignment(b, v); break
    case 24: b.writeByte(30); writePatternAlignment(b, v); break
    case 25: b.writeByte(34); writeNoiseType(b, v); break
    case 26: b.writeByte(35); b.writeFloat(v); break
    case 27: b.writeByte(36); writeVector(b, v); break
    case 28: b.writeByte(37); writeVector(b, v); break
    case 29: b.writeByte(39); writeCodeComponentId(b, v); break
    case 30: b.writeByte(40); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeComponentPropAssignment(b, list[i]) }; break
    case 31: b.writeByte(44); writeAuthoredColor(b, v); break
    case 32: b.writeByte(45); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAuthoredColorStop(b, list[i]) }; break
    case 33: b.writeByte(41); writeInterpolationColorSpace(b, v); break
    case 34: b.writeByte(42); writeInterpolationHueMethod(b, v); break
    case 35: b.writeByte(16); writeImage(b, v); break
    case 36: b.writeByte(17); b.writeUint(v); break
    case 37: b.writeByte(47); writeVideoFillPlayback(b, v); break
  }
}
function writePaint(b: ByteBuffer, m: T.Paint) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.Paint]
    if (v == null) continue
    const place = Paint_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, Paint_places, writePaintField)
      break
    }
    last = place
    writePaintField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodePaint(value: T.Paint): Uint8Array
export function encodePaint(value: T.Paint, buffer: ByteBuffer): void
export function encodePaint(value: T.Paint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePaint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePaint(source: Uint8Array | ByteBuffer): T.Paint {
  return readPaint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

const EffectRecord = plainObjects(function (this: Record<string, number>, fill: boolean) {
  if (fill) { this.f0 = 0; this.f1 = 0; this.f2 = 0; this.f3 = 0; this.f4 = 0; this.f5 = 0; this.f6 = 0; this.f7 = 0 }
})
function readEffect(b: ByteBuffer): T.Effect {
  b.enter()
  const r: T.Effect = new EffectRecord(false)
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = EffectType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.color = readColor(b); break
      case 3:
        r.offset = readVector(b); break
      case 4:
        r.radius = b.readFloat(); break
      case 5:
        r.visible = b.readBool(); break
      case 6:
        { const v = BlendMode_names[b.readUint()]; if (v !== undefined) r.blendMode = v; break }
      case 7:
        r.spread = b.readFloat(); break
      case 8:
        r.showShadowBehindNode = b.readBool(); break
      case 9:
        r.radiusVar = readVariableData(b); break
      case 10:
        r.colorVar = readVariableData(b); break
      case 11:
        r.spreadVar = readVariableData(b); break
      case 12:
        r.xVar = readVariableData(b); break
      case 13:
        r.yVar = readVariableData(b); break
      case 19:
        { const v = BlurOpType_names[b.readUint()]; if (v !== undefined) r.blurOpType = v; break }
      case 20:
        r.startOffset = readVector(b); break
      case 21:
        r.startRadius = b.readFloat(); break
      case 22:
        r.noiseSize = readVector(b); break
      case 23:
        r.clipToShape = b.readBool(); break
      case 24:
        r.secondaryColor = readColor(b); break
      case 25:
        r.density = b.readFloat(); break
      case 26:
        { const v = NoiseType_names[b.readUint()]; if (v !== undefined) r.noiseType = v; break }
      case 27:
        r.opacity = b.readFloat(); break
      case 28:
        r.endOffset = readVector(b); break
      case 29:
        r.seed = b.readUint(); break
      case 30:
        r.refractionRadius = b.readFloat(); break
      case 31:
        r.specularAngle = b.readFloat(); break
      case 32:
        r.specularIntensity = b.readFloat(); break
      case 33:
        r.bevelSize = b.readFloat(); break
      case 34:
        r.chromaticAberration = b.readFloat(); break
      case 35:
        r.reflectionDistance = b.readFloat(); break
      case 36:
        r.refractionIntensity = b.readFloat(); break
      case 43:
        r.customEffectId = readCodeComponentId(b); break
      case 44:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readComponentPropAssignment(b); r.componentPropAssignments = list; break }
      case 56:
        r.authoredColor = readAuthoredColor(b); break
      case 57:
        r.secondaryAuthoredColor = readAuthoredColor(b); break
      case 37:
        r.refractionRadiusVar = readVariableData(b); break
      case 38:
        r.specularAngleVar = readVariableData(b); break
      case 39:
        r.specularIntensityVar = readVariableData(b); break
      case 40:
        r.chromaticAberrationVar = readVariableData(b); break
      case 41:
        r.splayVar = readVariableData(b); break
      case 42:
        r.refractionIntensityVar = readVariableData(b); break
      case 45:
        r.startRadiusVar = readVariableData(b); break
      case 46:
        r.startOffsetXVar = readVariableData(b); break
      case 47:
        r.startOffsetYVar = readVariableData(b); break
      case 48:
        r.endOffsetXVar = readVariableData(b); break
      case 49:
        r.endOffsetYVar = readVariableData(b); break
      case 50:
        r.noiseSizeXVar = readVariableData(b); break
      case 51:
        r.noiseSizeYVar = readVariableData(b); break
      case 52:
        r.densityVar = readVariableData(b); break
      case 53:
        r.effectOpacityVar = readVariableData(b); break
      case 54:
        r.secondaryColorVar = readVariableData(b); break
      default:
        if (id > 57) invalidMessage(b, 'Effect')
        b.readByte() // retired
    }
  }
}
const Effect_places = new FieldPlaces(['type', 'color', 'offset', 'radius', 'visible', 'blendMode', 'spread', 'showShadowBehindNode', 'radiusVar',
  'colorVar', 'spreadVar', 'xVar', 'yVar', 'blurOpType', 'startOffset', 'startRadius', 'noiseSize',
  'clipToShape', 'secondaryColor', 'density', 'noiseType', 'opacity', 'endOffset', 'seed', 'refractionRadius',
  'specularAngle', 'specularIntensity', 'bevelSize', 'chromaticAberration', 'reflectionDistance',
  'refractionIntensity', 'customEffectId', 'componentPropAssignments', 'authoredColor', 'secondaryAuthoredColor',
  'refractionRadiusVar', 'specularAngleVar', 'specularIntensityVar', 'chromaticAberrationVar', 'splayVar',
  'refractionIntensityVar', 'startRadiusVar', 'startOffsetXVar', 'startOffsetYVar', 'endOffsetXVar',
  'endOffsetYVar', 'noiseSizeXVar', 'noiseSizeYVar', 'densityVar', 'effectOpacityVar', 'secondaryColorVar'])
function writeEffectField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeEffectType(b, v); break
    case 1: b.writeByte(2); writeColor(b, v); break
    case 2: b.writeByte(3); writeVector(b, v); break
    case 3: b.writeByte(4); b.writeFloat(v); break
    case 4: b.writeByte(5); b.writeBool(v); break
    case 5: b.writeByte(6); writeBlendMode(b, v); break
    case 6: b.writeByte(7); b.writeFloat(v); break
    case 7: b.writeByte(8); b.writeBool(v); break
    case 8: b.writeByte(9); writeVariableData(b, v); break
    case 9: b.writeByte(10); writeVariableData(b, v); break
    case 10: b.writeByte(11); writeVariableData(b, v); break
    case 11: b.writeByte(12); writeVariableData(b, v); break
    case 12: b.writeByte(13); writeVariableData(b, v); break
    case 13: b.writeByte(19); writeBlurOpType(b, v); break
    case 14: b.writeByte(20); writeVector(b, v); break
    case 15: b.writeByte(21); b.writeFloat(v); break
    case 16: b.writeByte(22); writeVector(b, v); break
    case 17: b.writeByte(23); b.writeBool(v); break
    case 18: b.writeByte(24); writeColor(b, v); break
    case 19: b.writeByte(25); b.writeFloat(v); break
    case 20: b.writeByte(26); writeNoiseType(b, v); break
    case 21: b.writeByte(27); b.writeFloat(v); break
    case 22: b.writeByte(28); writeVector(b, v); break
    case 23: b.writeByte(29); b.writeUint(v); break
    case 24: b.writeByte(30); b.writeFloat(v); break
    case 25: b.writeByte(31); b.writeFloat(v); break
    case 26: b.writeByte(32); b.writeFloat(v); break
    case 27: b.writeByte(33); b.writeFloat(v); break
    case 28: b.writeByte(34); b.writeFloat(v); break
    case 29: b.writeByte(35); b.writeFloat(v); break
    case 30: b.writeByte(36); b.writeFloat(v); break
    case 31: b.writeByte(43); writeCodeComponentId(b, v); break
    case 32: b.writeByte(44); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeComponentPropAssignment(b, list[i]) }; break
    case 33: b.writeByte(56); writeAuthoredColor(b, v); break
    case 34: b.writeByte(57); writeAuthoredColor(b, v); break
    case 35: b.writeByte(37); writeVariableData(b, v); break
    case 36: b.writeByte(38); writeVariableData(b, v); break
    case 37: b.writeByte(39); writeVariableData(b, v); break
    case 38: b.writeByte(40); writeVariableData(b, v); break
    case 39: b.writeByte(41); writeVariableData(b, v); break
    case 40: b.writeByte(42); writeVariableData(b, v); break
    case 41: b.writeByte(45); writeVariableData(b, v); break
    case 42: b.writeByte(46); writeVariableData(b, v); break
    case 43: b.writeByte(47); writeVariableData(b, v); break
    case 44: b.writeByte(48); writeVariableData(b, v); break
    case 45: b.writeByte(49); writeVariableData(b, v); break
    case 46: b.writeByte(50); writeVariableData(b, v); break
    case 47: b.writeByte(51); writeVariableData(b, v); break
    case 48: b.writeByte(52); writeVariableData(b, v); break
    case 49: b.writeByte(53); writeVariableData(b, v); break
    case 50: b.writeByte(54); writeVariableData(b, v); break
  }
}
function writeEffect(b: ByteBuffer, m: T.Effect) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.Effect]
    if (v == null) continue
    const place = Effect_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, Effect_places, writeEffectField)
      break
    }
    last = place
    writeEffectField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeEffect(value: T.Effect): Uint8Array
export function encodeEffect(value: T.Effect, buffer: ByteBuffer): void
export function encodeEffect(value: T.Effect, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEffect(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEffect(source: Uint8Array | ByteBuffer): T.Effect {
  return readEffect(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVideo(b: ByteBuffer): T.Video {
  const r: T.Video = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.hash = b.readBytes(); break
      case 2:
        r.s3Url = b.readString(); break
      default:
        invalidMessage(b, 'Video')
    }
  }
}
function writeVideo(b: ByteBuffer, m: T.Video) {
  if (m.hash != null) { b.writeByte(1); b.writeBytes(m.hash) }
  if (m.s3Url != null) { b.writeByte(2); b.writeString(m.s3Url) }
  b.writeByte(0)
}
export function encodeVideo(value: T.Video): Uint8Array
export function encodeVideo(value: T.Video, buffer: ByteBuffer): void
export function encodeVideo(value: T.Video, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVideo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVideo(source: Uint8Array | ByteBuffer): T.Video {
  return readVideo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVideoFillPlayback(b: ByteBuffer): T.VideoFillPlayback {
  const r: T.VideoFillPlayback = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.startTimeMs = b.readUint(); break
      case 2:
        r.endTimeMs = b.readUint(); break
      case 3:
        r.timelineOffsetUs = b.readInt64(); break
      case 4:
        r.playbackDurationUs = b.readInt64(); break
      case 5:
        r.loopPhaseOffsetUs = b.readInt64(); break
      case 6:
        r.volume = b.readFloat(); break
      case 7:
        r.mute = b.readBool(); break
      default:
        invalidMessage(b, 'VideoFillPlayback')
    }
  }
}
function writeVideoFillPlayback(b: ByteBuffer, m: T.VideoFillPlayback) {
  if (m.startTimeMs != null) { b.writeByte(1); b.writeUint(m.startTimeMs) }
  if (m.endTimeMs != null) { b.writeByte(2); b.writeUint(m.endTimeMs) }
  if (m.timelineOffsetUs != null) { b.writeByte(3); b.writeInt64(m.timelineOffsetUs) }
  if (m.playbackDurationUs != null) { b.writeByte(4); b.writeInt64(m.playbackDurationUs) }
  if (m.loopPhaseOffsetUs != null) { b.writeByte(5); b.writeInt64(m.loopPhaseOffsetUs) }
  if (m.volume != null) { b.writeByte(6); b.writeFloat(m.volume) }
  if (m.mute != null) { b.writeByte(7); b.writeBool(m.mute) }
  b.writeByte(0)
}
export function encodeVideoFillPlayback(value: T.VideoFillPlayback): Uint8Array
export function encodeVideoFillPlayback(value: T.VideoFillPlayback, buffer: ByteBuffer): void
export function encodeVideoFillPlayback(value: T.VideoFillPlayback, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVideoFillPlayback(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVideoFillPlayback(source: Uint8Array | ByteBuffer): T.VideoFillPlayback {
  return readVideoFillPlayback(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAuthoredColor(b: ByteBuffer): T.AuthoredColor {
  const r: T.AuthoredColor = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = ColorSpace_names[b.readUint()]; if (v !== undefined) r.space = v; break }
      case 2:
        r.c0 = b.readFloat(); break
      case 3:
        r.c1 = b.readFloat(); break
      case 4:
        r.c2 = b.readFloat(); break
      case 5:
        r.c3 = b.readFloat(); break
      default:
        invalidMessage(b, 'AuthoredColor')
    }
  }
}
function writeAuthoredColor(b: ByteBuffer, m: T.AuthoredColor) {
  if (m.space != null) { b.writeByte(1); writeColorSpace(b, m.space) }
  if (m.c0 != null) { b.writeByte(2); b.writeFloat(m.c0) }
  if (m.c1 != null) { b.writeByte(3); b.writeFloat(m.c1) }
  if (m.c2 != null) { b.writeByte(4); b.writeFloat(m.c2) }
  if (m.c3 != null) { b.writeByte(5); b.writeFloat(m.c3) }
  b.writeByte(0)
}
export function encodeAuthoredColor(value: T.AuthoredColor): Uint8Array
export function encodeAuthoredColor(value: T.AuthoredColor, buffer: ByteBuffer): void
export function encodeAuthoredColor(value: T.AuthoredColor, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAuthoredColor(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAuthoredColor(source: Uint8Array | ByteBuffer): T.AuthoredColor {
  return readAuthoredColor(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAuthoredColorStop(b: ByteBuffer): T.AuthoredColorStop {
  const r: T.AuthoredColorStop = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.authoredColor = readAuthoredColor(b); break
      case 2:
        r.position = b.readFloat(); break
      default:
        invalidMessage(b, 'AuthoredColorStop')
    }
  }
}
function writeAuthoredColorStop(b: ByteBuffer, m: T.AuthoredColorStop) {
  if (m.authoredColor != null) { b.writeByte(1); writeAuthoredColor(b, m.authoredColor) }
  if (m.position != null) { b.writeByte(2); b.writeFloat(m.position) }
  b.writeByte(0)
}
export function encodeAuthoredColorStop(value: T.AuthoredColorStop): Uint8Array
export function encodeAuthoredColorStop(value: T.AuthoredColorStop, buffer: ByteBuffer): void
export function encodeAuthoredColorStop(value: T.AuthoredColorStop, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAuthoredColorStop(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAuthoredColorStop(source: Uint8Array | ByteBuffer): T.AuthoredColorStop {
  return readAuthoredColorStop(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readLayoutGrid(b: ByteBuffer): T.LayoutGrid {
  b.enter()
  const r: T.LayoutGrid = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = LayoutGridType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        { const v = Axis_names[b.readUint()]; if (v !== undefined) r.axis = v; break }
      case 3:
        r.visible = b.readBool(); break
      case 4:
        r.numSections = b.readInt(); break
      case 5:
        r.offset = b.readFloat(); break
      case 6:
        r.sectionSize = b.readFloat(); break
      case 7:
        r.gutterSize = b.readFloat(); break
      case 8:
        r.color = readColor(b); break
      case 9:
        { const v = LayoutGridPattern_names[b.readUint()]; if (v !== undefined) r.pattern = v; break }
      case 10:
        r.numSectionsVar = readVariableData(b); break
      case 11:
        r.offsetVar = readVariableData(b); break
      case 12:
        r.sectionSizeVar = readVariableData(b); break
      case 13:
        r.gutterSizeVar = readVariableData(b); break
      default:
        invalidMessage(b, 'LayoutGrid')
    }
  }
}
const LayoutGrid_places = new FieldPlaces(['type', 'axis', 'visible', 'numSections', 'offset', 'sectionSize', 'gutterSize', 'color', 'pattern',
  'numSectionsVar', 'offsetVar', 'sectionSizeVar', 'gutterSizeVar'])
function writeLayoutGridField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeLayoutGridType(b, v); break
    case 1: b.writeByte(2); writeAxis(b, v); break
    case 2: b.writeByte(3); b.writeBool(v); break
    case 3: b.writeByte(4); b.writeInt(v); break
    case 4: b.writeByte(5); b.writeFloat(v); break
    case 5: b.writeByte(6); b.writeFloat(v); break
    case 6: b.writeByte(7); b.writeFloat(v); break
    case 7: b.writeByte(8); writeColor(b, v); break
    case 8: b.writeByte(9); writeLayoutGridPattern(b, v); break
    case 9: b.writeByte(10); writeVariableData(b, v); break
    case 10: b.writeByte(11); writeVariableData(b, v); break
    case 11: b.writeByte(12); writeVariableData(b, v); break
    case 12: b.writeByte(13); writeVariableData(b, v); break
  }
}
function writeLayoutGrid(b: ByteBuffer, m: T.LayoutGrid) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.LayoutGrid]
    if (v == null) continue
    const place = LayoutGrid_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, LayoutGrid_places, writeLayoutGridField)
      break
    }
    last = place
    writeLayoutGridField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeLayoutGrid(value: T.LayoutGrid): Uint8Array
export function encodeLayoutGrid(value: T.LayoutGrid, buffer: ByteBuffer): void
export function encodeLayoutGrid(value: T.LayoutGrid, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeLayoutGrid(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeLayoutGrid(source: Uint8Array | ByteBuffer): T.LayoutGrid {
  return readLayoutGrid(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGuide(b: ByteBuffer): T.Guide {
  const r: T.Guide = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = Axis_names[b.readUint()]; if (v !== undefined) r.axis = v; break }
      case 2:
        r.offset = b.readFloat(); break
      case 3:
        r.guid = readGUID(b); break
      default:
        invalidMessage(b, 'Guide')
    }
  }
}
function writeGuide(b: ByteBuffer, m: T.Guide) {
  if (m.axis != null) { b.writeByte(1); writeAxis(b, m.axis) }
  if (m.offset != null) { b.writeByte(2); b.writeFloat(m.offset) }
  if (m.guid != null) { b.writeByte(3); writeGUID(b, m.guid) }
  b.writeByte(0)
}
export function encodeGuide(value: T.Guide): Uint8Array
export function encodeGuide(value: T.Guide, buffer: ByteBuffer): void
export function encodeGuide(value: T.Guide, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGuide(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGuide(source: Uint8Array | ByteBuffer): T.Guide {
  return readGuide(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readExportConstraint(b: ByteBuffer): T.ExportConstraint {
  return {
    type: ExportConstraintType_names[b.readUint()]!,
    value: b.readFloat(),
  }
}
holdAnyNumber({ type: '', value: '' })
function writeExportConstraint(b: ByteBuffer, m: T.ExportConstraint) {
  if (m.type == null) missing('type'); writeExportConstraintType(b, m.type)
  if (m.value == null) missing('value'); b.writeFloat(m.value)
}
export function encodeExportConstraint(value: T.ExportConstraint): Uint8Array
export function encodeExportConstraint(value: T.ExportConstraint, buffer: ByteBuffer): void
export function encodeExportConstraint(value: T.ExportConstraint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeExportConstraint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeExportConstraint(source: Uint8Array | ByteBuffer): T.ExportConstraint {
  return readExportConstraint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readExportSettings(b: ByteBuffer): T.ExportSettings {
  const r: T.ExportSettings = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.suffix = b.readString(); break
      case 2:
        { const v = ImageType_names[b.readUint()]; if (v !== undefined) r.imageType = v; break }
      case 3:
        r.constraint = readExportConstraint(b); break
      case 4:
        r.svgDataName = b.readBool(); break
      case 5:
        { const v = ExportSVGIDMode_names[b.readUint()]; if (v !== undefined) r.svgIDMode = v; break }
      case 6:
        r.svgOutlineText = b.readBool(); break
      case 7:
        r.contentsOnly = b.readBool(); break
      case 8:
        r.svgForceStrokeMasks = b.readBool(); break
      case 9:
        r.useAbsoluteBounds = b.readBool(); break
      case 10:
        { const v = ExportColorProfile_names[b.readUint()]; if (v !== undefined) r.colorProfile = v; break }
      case 11:
        r.quality = b.readFloat(); break
      case 12:
        r.useBicubicSampler = b.readBool(); break
      case 13:
        r.frameRate = b.readInt(); break
      case 14:
        r.loopCount = b.readInt(); break
      case 15:
        { const v = ExportBackgroundType_names[b.readUint()]; if (v !== undefined) r.backgroundType = v; break }
      case 16:
        r.duration = b.readFloat(); break
      case 17:
        r.svgAnimated = b.readBool(); break
      default:
        invalidMessage(b, 'ExportSettings')
    }
  }
}
const ExportSettings_places = new FieldPlaces(['suffix', 'imageType', 'constraint', 'svgDataName', 'svgIDMode', 'svgOutlineText', 'contentsOnly',
  'svgForceStrokeMasks', 'useAbsoluteBounds', 'colorProfile', 'quality', 'useBicubicSampler', 'frameRate',
  'loopCount', 'backgroundType', 'duration', 'svgAnimated'])
function writeExportSettingsField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); b.writeString(v); break
    case 1: b.writeByte(2); writeImageType(b, v); break
    case 2: b.writeByte(3); writeExportConstraint(b, v); break
    case 3: b.writeByte(4); b.writeBool(v); break
    case 4: b.writeByte(5); writeExportSVGIDMode(b, v); break
    case 5: b.writeByte(6); b.writeBool(v); break
    case 6: b.writeByte(7); b.writeBool(v); break
    case 7: b.writeByte(8); b.writeBool(v); break
    case 8: b.writeByte(9); b.writeBool(v); break
    case 9: b.writeByte(10); writeExportColorProfile(b, v); break
    case 10: b.writeByte(11); b.writeFloat(v); break
    case 11: b.writeByte(12); b.writeBool(v); break
    case 12: b.writeByte(13); b.writeInt(v); break
    case 13: b.writeByte(14); b.writeInt(v); break
    case 14: b.writeByte(15); writeExportBackgroundType(b, v); break
    case 15: b.writeByte(16); b.writeFloat(v); break
    case 16: b.writeByte(17); b.writeBool(v); break
  }
}
function writeExportSettings(b: ByteBuffer, m: T.ExportSettings) {
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.ExportSettings]
    if (v == null) continue
    const place = ExportSettings_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, ExportSettings_places, writeExportSettingsField)
      break
    }
    last = place
    writeExportSettingsField(b, place, v)
  }
  b.writeByte(0)
}
export function encodeExportSettings(value: T.ExportSettings): Uint8Array
export function encodeExportSettings(value: T.ExportSettings, buffer: ByteBuffer): void
export function encodeExportSettings(value: T.ExportSettings, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeExportSettings(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeExportSettings(source: Uint8Array | ByteBuffer): T.ExportSettings {
  return readExportSettings(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readCodeComponentId(b: ByteBuffer): T.CodeComponentId {
  const r: T.CodeComponentId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'CodeComponentId')
    }
  }
}
function writeCodeComponentId(b: ByteBuffer, m: T.CodeComponentId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeCodeComponentId(value: T.CodeComponentId): Uint8Array
export function encodeCodeComponentId(value: T.CodeComponentId, buffer: ByteBuffer): void
export function encodeCodeComponentId(value: T.CodeComponentId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeCodeComponentId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeCodeComponentId(source: Uint8Array | ByteBuffer): T.CodeComponentId {
  return readCodeComponentId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readFontName(b: ByteBuffer): T.FontName {
  return {
    family: b.readString(),
    style: b.readString(),
    postscript: b.readString(),
  }
}
function writeFontName(b: ByteBuffer, m: T.FontName) {
  if (m.family == null) missing('family'); b.writeString(m.family)
  if (m.style == null) missing('style'); b.writeString(m.style)
  if (m.postscript == null) missing('postscript'); b.writeString(m.postscript)
}
export function encodeFontName(value: T.FontName): Uint8Array
export function encodeFontName(value: T.FontName, buffer: ByteBuffer): void
export function encodeFontName(value: T.FontName, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeFontName(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeFontName(source: Uint8Array | ByteBuffer): T.FontName {
  return readFontName(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readFontVariation(b: ByteBuffer): T.FontVariation {
  const r: T.FontVariation = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.axisTag = b.readUint(); break
      case 2:
        r.axisName = b.readString(); break
      case 3:
        r.value = b.readFloat(); break
      default:
        invalidMessage(b, 'FontVariation')
    }
  }
}
function writeFontVariation(b: ByteBuffer, m: T.FontVariation) {
  if (m.axisTag != null) { b.writeByte(1); b.writeUint(m.axisTag) }
  if (m.axisName != null) { b.writeByte(2); b.writeString(m.axisName) }
  if (m.value != null) { b.writeByte(3); b.writeFloat(m.value) }
  b.writeByte(0)
}
export function encodeFontVariation(value: T.FontVariation): Uint8Array
export function encodeFontVariation(value: T.FontVariation, buffer: ByteBuffer): void
export function encodeFontVariation(value: T.FontVariation, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeFontVariation(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeFontVariation(source: Uint8Array | ByteBuffer): T.FontVariation {
  return readFontVariation(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readHyperlink(b: ByteBuffer): T.Hyperlink {
  const r: T.Hyperlink = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.url = b.readString(); break
      case 2:
        r.guid = readGUID(b); break
      case 3:
        r.openInNewTab = b.readBool(); break
      default:
        invalidMessage(b, 'Hyperlink')
    }
  }
}
function writeHyperlink(b: ByteBuffer, m: T.Hyperlink) {
  if (m.url != null) { b.writeByte(1); b.writeString(m.url) }
  if (m.guid != null) { b.writeByte(2); writeGUID(b, m.guid) }
  if (m.openInNewTab != null) { b.writeByte(3); b.writeBool(m.openInNewTab) }
  b.writeByte(0)
}
export function encodeHyperlink(value: T.Hyperlink): Uint8Array
export function encodeHyperlink(value: T.Hyperlink, buffer: ByteBuffer): void
export function encodeHyperlink(value: T.Hyperlink, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeHyperlink(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeHyperlink(source: Uint8Array | ByteBuffer): T.Hyperlink {
  return readHyperlink(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTextData(b: ByteBuffer): T.TextData {
  b.enter()
  const r: T.TextData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.characters = b.readString(); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readUint(); r.characterStyleIDs = list; break }
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.styleOverrideTable = list; break }
      case 12:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readTextLineData(b); r.lines = list; break }
      default:
        if (id > 12) invalidMessage(b, 'TextData')
        b.readByte() // retired
    }
  }
}
function writeTextData(b: ByteBuffer, m: T.TextData) {
  b.enter()
  if (m.characters != null) { b.writeByte(1); b.writeString(m.characters) }
  if (m.characterStyleIDs != null) { b.writeByte(2); { const list = m.characterStyleIDs; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeUint(list[i]) } }
  if (m.styleOverrideTable != null) { b.writeByte(3); { const list = m.styleOverrideTable; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) } }
  if (m.lines != null) { b.writeByte(12); { const list = m.lines; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeTextLineData(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeTextData(value: T.TextData): Uint8Array
export function encodeTextData(value: T.TextData, buffer: ByteBuffer): void
export function encodeTextData(value: T.TextData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTextData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTextData(source: Uint8Array | ByteBuffer): T.TextData {
  return readTextData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTextLineData(b: ByteBuffer): T.TextLineData {
  const r: T.TextLineData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = LineType_names[b.readUint()]; if (v !== undefined) r.lineType = v; break }
      case 2:
        r.indentationLevel = b.readInt(); break
      case 3:
        { const v = Directionality_names[b.readUint()]; if (v !== undefined) r.directionality = v; break }
      case 4:
        { const v = DirectionalityIntent_names[b.readUint()]; if (v !== undefined) r.directionalityIntent = v; break }
      case 7:
        r.listStartOffset = b.readInt(); break
      case 8:
        r.isFirstLineOfList = b.readBool(); break
      case 9:
        { const v = SourceDirectionality_names[b.readUint()]; if (v !== undefined) r.sourceDirectionality = v; break }
      case 10:
        r.styleId = b.readInt(); break
      default:
        if (id > 10) invalidMessage(b, 'TextLineData')
        b.readByte() // retired
    }
  }
}
function writeTextLineData(b: ByteBuffer, m: T.TextLineData) {
  if (m.lineType != null) { b.writeByte(1); writeLineType(b, m.lineType) }
  if (m.indentationLevel != null) { b.writeByte(2); b.writeInt(m.indentationLevel) }
  if (m.directionality != null) { b.writeByte(3); writeDirectionality(b, m.directionality) }
  if (m.directionalityIntent != null) { b.writeByte(4); writeDirectionalityIntent(b, m.directionalityIntent) }
  if (m.listStartOffset != null) { b.writeByte(7); b.writeInt(m.listStartOffset) }
  if (m.isFirstLineOfList != null) { b.writeByte(8); b.writeBool(m.isFirstLineOfList) }
  if (m.sourceDirectionality != null) { b.writeByte(9); writeSourceDirectionality(b, m.sourceDirectionality) }
  if (m.styleId != null) { b.writeByte(10); b.writeInt(m.styleId) }
  b.writeByte(0)
}
export function encodeTextLineData(value: T.TextLineData): Uint8Array
export function encodeTextLineData(value: T.TextLineData, buffer: ByteBuffer): void
export function encodeTextLineData(value: T.TextLineData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTextLineData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTextLineData(source: Uint8Array | ByteBuffer): T.TextLineData {
  return readTextLineData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readDerivedTextData(b: ByteBuffer): T.DerivedTextData {
  const r: T.DerivedTextData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.layoutSize = readVector(b); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readBaseline(b); r.baselines = list; break }
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGlyph(b); r.glyphs = list; break }
      case 4:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readDecoration(b); r.decorations = list; break }
      case 6:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readFontMetaData(b); r.fontMetaData = list; break }
      case 7:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readHyperlinkBox(b); r.hyperlinkBoxes = list; break }
      case 8:
        r.truncationStartIndex = b.readInt(); break
      case 9:
        r.truncatedHeight = b.readFloat(); break
      case 10:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readFloat(); r.logicalIndexToCharacterOffsetMap = list; break }
      case 12:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readDerivedTextLineData(b); r.derivedLines = list; break }
      case 13:
        r.source = b.readString(); break
      default:
        if (id > 13) invalidMessage(b, 'DerivedTextData')
        b.readByte() // retired
    }
  }
}
function writeDerivedTextData(b: ByteBuffer, m: T.DerivedTextData) {
  if (m.layoutSize != null) { b.writeByte(1); writeVector(b, m.layoutSize) }
  if (m.baselines != null) { b.writeByte(2); { const list = m.baselines; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeBaseline(b, list[i]) } }
  if (m.glyphs != null) { b.writeByte(3); { const list = m.glyphs; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGlyph(b, list[i]) } }
  if (m.decorations != null) { b.writeByte(4); { const list = m.decorations; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeDecoration(b, list[i]) } }
  if (m.fontMetaData != null) { b.writeByte(6); { const list = m.fontMetaData; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeFontMetaData(b, list[i]) } }
  if (m.hyperlinkBoxes != null) { b.writeByte(7); { const list = m.hyperlinkBoxes; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeHyperlinkBox(b, list[i]) } }
  if (m.truncationStartIndex != null) { b.writeByte(8); b.writeInt(m.truncationStartIndex) }
  if (m.truncatedHeight != null) { b.writeByte(9); b.writeFloat(m.truncatedHeight) }
  if (m.logicalIndexToCharacterOffsetMap != null) { b.writeByte(10); { const list = m.logicalIndexToCharacterOffsetMap; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeFloat(list[i]) } }
  if (m.derivedLines != null) { b.writeByte(12); { const list = m.derivedLines; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeDerivedTextLineData(b, list[i]) } }
  if (m.source != null) { b.writeByte(13); b.writeString(m.source) }
  b.writeByte(0)
}
export function encodeDerivedTextData(value: T.DerivedTextData): Uint8Array
export function encodeDerivedTextData(value: T.DerivedTextData, buffer: ByteBuffer): void
export function encodeDerivedTextData(value: T.DerivedTextData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeDerivedTextData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeDerivedTextData(source: Uint8Array | ByteBuffer): T.DerivedTextData {
  return readDerivedTextData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readDerivedTextLineData(b: ByteBuffer): T.DerivedTextLineData {
  const r: T.DerivedTextLineData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = Directionality_names[b.readUint()]; if (v !== undefined) r.directionality = v; break }
      default:
        invalidMessage(b, 'DerivedTextLineData')
    }
  }
}
function writeDerivedTextLineData(b: ByteBuffer, m: T.DerivedTextLineData) {
  if (m.directionality != null) { b.writeByte(1); writeDirectionality(b, m.directionality) }
  b.writeByte(0)
}
export function encodeDerivedTextLineData(value: T.DerivedTextLineData): Uint8Array
export function encodeDerivedTextLineData(value: T.DerivedTextLineData, buffer: ByteBuffer): void
export function encodeDerivedTextLineData(value: T.DerivedTextLineData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeDerivedTextLineData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeDerivedTextLineData(source: Uint8Array | ByteBuffer): T.DerivedTextLineData {
  return readDerivedTextLineData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readBaseline(b: ByteBuffer): T.Baseline {
  const r: T.Baseline = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.position = readVector(b); break
      case 2:
        r.width = b.readFloat(); break
      case 3:
        r.lineY = b.readFloat(); break
      case 4:
        r.lineHeight = b.readFloat(); break
      case 5:
        r.firstCharacter = b.readUint(); break
      case 6:
        r.endCharacter = b.readUint(); break
      case 7:
        r.lineAscent = b.readFloat(); break
      case 8:
        r.ignoreLeadingTrim = b.readFloat(); break
      default:
        invalidMessage(b, 'Baseline')
    }
  }
}
function writeBaseline(b: ByteBuffer, m: T.Baseline) {
  if (m.position != null) { b.writeByte(1); writeVector(b, m.position) }
  if (m.width != null) { b.writeByte(2); b.writeFloat(m.width) }
  if (m.lineY != null) { b.writeByte(3); b.writeFloat(m.lineY) }
  if (m.lineHeight != null) { b.writeByte(4); b.writeFloat(m.lineHeight) }
  if (m.firstCharacter != null) { b.writeByte(5); b.writeUint(m.firstCharacter) }
  if (m.endCharacter != null) { b.writeByte(6); b.writeUint(m.endCharacter) }
  if (m.lineAscent != null) { b.writeByte(7); b.writeFloat(m.lineAscent) }
  if (m.ignoreLeadingTrim != null) { b.writeByte(8); b.writeFloat(m.ignoreLeadingTrim) }
  b.writeByte(0)
}
export function encodeBaseline(value: T.Baseline): Uint8Array
export function encodeBaseline(value: T.Baseline, buffer: ByteBuffer): void
export function encodeBaseline(value: T.Baseline, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeBaseline(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeBaseline(source: Uint8Array | ByteBuffer): T.Baseline {
  return readBaseline(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGlyph(b: ByteBuffer): T.Glyph {
  const r: T.Glyph = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.commandsBlob = b.readUint(); break
      case 2:
        r.position = readVector(b); break
      case 3:
        r.styleID = b.readUint(); break
      case 4:
        r.fontSize = b.readFloat(); break
      case 5:
        r.firstCharacter = b.readUint(); break
      case 6:
        r.advance = b.readFloat(); break
      case 7:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readUint(); r.emojiCodePoints = list; break }
      case 9:
        r.rotation = b.readFloat(); break
      default:
        if (id > 9) invalidMessage(b, 'Glyph')
        b.readByte() // retired
    }
  }
}
function writeGlyph(b: ByteBuffer, m: T.Glyph) {
  if (m.commandsBlob != null) { b.writeByte(1); b.writeUint(m.commandsBlob) }
  if (m.position != null) { b.writeByte(2); writeVector(b, m.position) }
  if (m.styleID != null) { b.writeByte(3); b.writeUint(m.styleID) }
  if (m.fontSize != null) { b.writeByte(4); b.writeFloat(m.fontSize) }
  if (m.firstCharacter != null) { b.writeByte(5); b.writeUint(m.firstCharacter) }
  if (m.advance != null) { b.writeByte(6); b.writeFloat(m.advance) }
  if (m.emojiCodePoints != null) { b.writeByte(7); { const list = m.emojiCodePoints; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeUint(list[i]) } }
  if (m.rotation != null) { b.writeByte(9); b.writeFloat(m.rotation) }
  b.writeByte(0)
}
export function encodeGlyph(value: T.Glyph): Uint8Array
export function encodeGlyph(value: T.Glyph, buffer: ByteBuffer): void
export function encodeGlyph(value: T.Glyph, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGlyph(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGlyph(source: Uint8Array | ByteBuffer): T.Glyph {
  return readGlyph(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readDecoration(b: ByteBuffer): T.Decoration {
  const r: T.Decoration = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(4); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readRect(b); r.rects = list; break }
      case 2:
        r.styleID = b.readUint(); break
      default:
        invalidMessage(b, 'Decoration')
    }
  }
}
function writeDecoration(b: ByteBuffer, m: T.Decoration) {
  if (m.rects != null) { b.writeByte(1); { const list = m.rects; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeRect(b, list[i]) } }
  if (m.styleID != null) { b.writeByte(2); b.writeUint(m.styleID) }
  b.writeByte(0)
}
export function encodeDecoration(value: T.Decoration): Uint8Array
export function encodeDecoration(value: T.Decoration, buffer: ByteBuffer): void
export function encodeDecoration(value: T.Decoration, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeDecoration(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeDecoration(source: Uint8Array | ByteBuffer): T.Decoration {
  return readDecoration(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readFontMetaData(b: ByteBuffer): T.FontMetaData {
  const r: T.FontMetaData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.key = readFontName(b); break
      case 2:
        r.fontLineHeight = b.readFloat(); break
      case 3:
        r.fontDigest = b.readBytes(); break
      case 4:
        { const v = FontStyle_names[b.readUint()]; if (v !== undefined) r.fontStyle = v; break }
      case 5:
        r.fontWeight = b.readInt(); break
      default:
        invalidMessage(b, 'FontMetaData')
    }
  }
}
function writeFontMetaData(b: ByteBuffer, m: T.FontMetaData) {
  if (m.key != null) { b.writeByte(1); writeFontName(b, m.key) }
  if (m.fontLineHeight != null) { b.writeByte(2); b.writeFloat(m.fontLineHeight) }
  if (m.fontDigest != null) { b.writeByte(3); b.writeBytes(m.fontDigest) }
  if (m.fontStyle != null) { b.writeByte(4); writeFontStyle(b, m.fontStyle) }
  if (m.fontWeight != null) { b.writeByte(5); b.writeInt(m.fontWeight) }
  b.writeByte(0)
}
export function encodeFontMetaData(value: T.FontMetaData): Uint8Array
export function encodeFontMetaData(value: T.FontMetaData, buffer: ByteBuffer): void
export function encodeFontMetaData(value: T.FontMetaData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeFontMetaData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeFontMetaData(source: Uint8Array | ByteBuffer): T.FontMetaData {
  return readFontMetaData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readHyperlinkBox(b: ByteBuffer): T.HyperlinkBox {
  const r: T.HyperlinkBox = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.bounds = readRect(b); break
      case 2:
        r.url = b.readString(); break
      case 3:
        r.guid = readGUID(b); break
      case 4:
        r.hyperlinkID = b.readInt(); break
      case 6:
        r.openInNewTab = b.readBool(); break
      default:
        if (id > 6) invalidMessage(b, 'HyperlinkBox')
        b.readByte() // retired
    }
  }
}
function writeHyperlinkBox(b: ByteBuffer, m: T.HyperlinkBox) {
  if (m.bounds != null) { b.writeByte(1); writeRect(b, m.bounds) }
  if (m.url != null) { b.writeByte(2); b.writeString(m.url) }
  if (m.guid != null) { b.writeByte(3); writeGUID(b, m.guid) }
  if (m.hyperlinkID != null) { b.writeByte(4); b.writeInt(m.hyperlinkID) }
  if (m.openInNewTab != null) { b.writeByte(6); b.writeBool(m.openInNewTab) }
  b.writeByte(0)
}
export function encodeHyperlinkBox(value: T.HyperlinkBox): Uint8Array
export function encodeHyperlinkBox(value: T.HyperlinkBox, buffer: ByteBuffer): void
export function encodeHyperlinkBox(value: T.HyperlinkBox, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeHyperlinkBox(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeHyperlinkBox(source: Uint8Array | ByteBuffer): T.HyperlinkBox {
  return readHyperlinkBox(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeInteraction(b: ByteBuffer): T.PrototypeInteraction {
  b.enter()
  const r: T.PrototypeInteraction = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.event = readPrototypeEvent(b); break
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPrototypeAction(b); r.actions = list; break }
      case 4:
        r.isDeleted = b.readBool(); break
      case 5:
        r.stateManagementVersion = b.readInt(); break
      default:
        invalidMessage(b, 'PrototypeInteraction')
    }
  }
}
function writePrototypeInteraction(b: ByteBuffer, m: T.PrototypeInteraction) {
  b.enter()
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.event != null) { b.writeByte(2); writePrototypeEvent(b, m.event) }
  if (m.actions != null) { b.writeByte(3); { const list = m.actions; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePrototypeAction(b, list[i]) } }
  if (m.isDeleted != null) { b.writeByte(4); b.writeBool(m.isDeleted) }
  if (m.stateManagementVersion != null) { b.writeByte(5); b.writeInt(m.stateManagementVersion) }
  b.writeByte(0)
  b.leave()
}
export function encodePrototypeInteraction(value: T.PrototypeInteraction): Uint8Array
export function encodePrototypeInteraction(value: T.PrototypeInteraction, buffer: ByteBuffer): void
export function encodePrototypeInteraction(value: T.PrototypeInteraction, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeInteraction(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeInteraction(source: Uint8Array | ByteBuffer): T.PrototypeInteraction {
  return readPrototypeInteraction(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeEvent(b: ByteBuffer): T.PrototypeEvent {
  b.enter()
  const r: T.PrototypeEvent = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = InteractionType_names[b.readUint()]; if (v !== undefined) r.interactionType = v; break }
      case 2:
        r.interactionMaintained = b.readBool(); break
      case 3:
        r.interactionDuration = b.readFloat(); break
      case 4:
        r.keyTrigger = readKeyTrigger(b); break
      case 6:
        r.transitionTimeout = b.readFloat(); break
      case 7:
        r.mediaHitTime = b.readFloat(); break
      case 8:
        r.transitionTimeoutVar = readVariableData(b); break
      default:
        if (id > 8) invalidMessage(b, 'PrototypeEvent')
        b.readByte() // retired
    }
  }
}
function writePrototypeEvent(b: ByteBuffer, m: T.PrototypeEvent) {
  b.enter()
  if (m.interactionType != null) { b.writeByte(1); writeInteractionType(b, m.interactionType) }
  if (m.interactionMaintained != null) { b.writeByte(2); b.writeBool(m.interactionMaintained) }
  if (m.interactionDuration != null) { b.writeByte(3); b.writeFloat(m.interactionDuration) }
  if (m.keyTrigger != null) { b.writeByte(4); writeKeyTrigger(b, m.keyTrigger) }
  if (m.transitionTimeout != null) { b.writeByte(6); b.writeFloat(m.transitionTimeout) }
  if (m.mediaHitTime != null) { b.writeByte(7); b.writeFloat(m.mediaHitTime) }
  if (m.transitionTimeoutVar != null) { b.writeByte(8); writeVariableData(b, m.transitionTimeoutVar) }
  b.writeByte(0)
  b.leave()
}
export function encodePrototypeEvent(value: T.PrototypeEvent): Uint8Array
export function encodePrototypeEvent(value: T.PrototypeEvent, buffer: ByteBuffer): void
export function encodePrototypeEvent(value: T.PrototypeEvent, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeEvent(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeEvent(source: Uint8Array | ByteBuffer): T.PrototypeEvent {
  return readPrototypeEvent(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyTrigger(b: ByteBuffer): T.KeyTrigger {
  const r: T.KeyTrigger = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readInt(); r.keyCodes = list; break }
      case 2:
        { const v = TriggerDevice_names[b.readUint()]; if (v !== undefined) r.triggerDevice = v; break }
      default:
        invalidMessage(b, 'KeyTrigger')
    }
  }
}
function writeKeyTrigger(b: ByteBuffer, m: T.KeyTrigger) {
  if (m.keyCodes != null) { b.writeByte(1); { const list = m.keyCodes; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeInt(list[i]) } }
  if (m.triggerDevice != null) { b.writeByte(2); writeTriggerDevice(b, m.triggerDevice) }
  b.writeByte(0)
}
export function encodeKeyTrigger(value: T.KeyTrigger): Uint8Array
export function encodeKeyTrigger(value: T.KeyTrigger, buffer: ByteBuffer): void
export function encodeKeyTrigger(value: T.KeyTrigger, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyTrigger(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyTrigger(source: Uint8Array | ByteBuffer): T.KeyTrigger {
  return readKeyTrigger(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeAction(b: ByteBuffer): T.PrototypeAction {
  b.enter()
  const r: T.PrototypeAction = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.transitionNodeID = readGUID(b); break
      case 2:
        { const v = TransitionType_names[b.readUint()]; if (v !== undefined) r.transitionType = v; break }
      case 3:
        r.transitionDuration = b.readFloat(); break
      case 4:
        { const v = EasingType_names[b.readUint()]; if (v !== undefined) r.easingType = v; break }
      case 5:
        r.transitionTimeout = b.readFloat(); break
      case 6:
        r.transitionShouldSmartAnimate = b.readBool(); break
      case 7:
        { const v = ConnectionType_names[b.readUint()]; if (v !== undefined) r.connectionType = v; break }
      case 8:
        r.connectionURL = b.readString(); break
      case 9:
        r.overlayRelativePosition = readVector(b); break
      case 10:
        { const v = NavigationType_names[b.readUint()]; if (v !== undefined) r.navigationType = v; break }
      case 11:
        r.transitionPreserveScroll = b.readBool(); break
      case 12:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readFloat(); r.easingFunction = list; break }
      case 13:
        r.extraScrollOffset = readVector(b); break
      case 18:
        r.openUrlInNewTab = b.readBool(); break
      case 19:
        r.targetVariable = readPrototypeVariableTarget(b); break
      case 20:
        r.targetVariableData = readVariableData(b); break
      case 24:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readConditionalActions(b); r.conditionalActions = list; break }
      case 25:
        r.transitionResetScrollPosition = b.readBool(); break
      case 26:
        r.transitionResetInteractiveComponents = b.readBool(); break
      case 27:
        r.targetVariableSetID = readVariableSetID(b); break
      case 28:
        r.targetVariableModeID = readGUID(b); break
      case 16:
        { const v = MediaAction_names[b.readUint()]; if (v !== undefined) r.mediaAction = v; break }
      case 17:
        r.transitionResetVideoPosition = b.readBool(); break
      case 21:
        r.mediaSkipToTime = b.readFloat(); break
      case 22:
        r.mediaSkipByAmount = b.readFloat(); break
      case 29:
        r.targetVariableSetKey = b.readString(); break
      case 37:
        r.simpleLink = b.readBool(); break
      case 38:
        r.variableSetTargetExtensionId = readVariableSetID(b); break
      case 42:
        r.transitionOverridesEnabled = b.readBool(); break
      case 43:
        r.enableJitSmartAnimate = b.readBool(); break
      case 46:
        r.transitionDurationVar = readVariableData(b); break
      case 47:
        r.easingVar = readVariableData(b); break
      case 39:
        { const v = AnimationTimelineAction_names[b.readUint()]; if (v !== undefined) r.animationTimelineAction = v; break }
      case 40:
        r.animationSkipToTime = b.readFloat(); break
      case 41:
        r.animationTimelineDefId = readGUID(b); break
      default:
        if (id > 47) invalidMessage(b, 'PrototypeAction')
        b.readByte() // retired
    }
  }
}
const PrototypeAction_places = new FieldPlaces(['transitionNodeID', 'transitionType', 'transitionDuration', 'easingType', 'transitionTimeout',
  'transitionShouldSmartAnimate', 'connectionType', 'connectionURL', 'overlayRelativePosition', 'navigationType',
  'transitionPreserveScroll', 'easingFunction', 'extraScrollOffset', 'openUrlInNewTab', 'targetVariable',
  'targetVariableData', 'conditionalActions', 'transitionResetScrollPosition',
  'transitionResetInteractiveComponents', 'targetVariableSetID', 'targetVariableModeID', 'mediaAction',
  'transitionResetVideoPosition', 'mediaSkipToTime', 'mediaSkipByAmount', 'targetVariableSetKey', 'simpleLink',
  'variableSetTargetExtensionId', 'transitionOverridesEnabled', 'enableJitSmartAnimate', 'transitionDurationVar',
  'easingVar', 'animationTimelineAction', 'animationSkipToTime', 'animationTimelineDefId'])
function writePrototypeActionField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeGUID(b, v); break
    case 1: b.writeByte(2); writeTransitionType(b, v); break
    case 2: b.writeByte(3); b.writeFloat(v); break
    case 3: b.writeByte(4); writeEasingType(b, v); break
    case 4: b.writeByte(5); b.writeFloat(v); break
    case 5: b.writeByte(6); b.writeBool(v); break
    case 6: b.writeByte(7); writeConnectionType(b, v); break
    case 7: b.writeByte(8); b.writeString(v); break
    case 8: b.writeByte(9); writeVector(b, v); break
    case 9: b.writeByte(10); writeNavigationType(b, v); break
    case 10: b.writeByte(11); b.writeBool(v); break
    case 11: b.writeByte(12); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeFloat(list[i]) }; break
    case 12: b.writeByte(13); writeVector(b, v); break
    case 13: b.writeByte(18); b.writeBool(v); break
    case 14: b.writeByte(19); writePrototypeVariableTarget(b, v); break
    case 15: b.writeByte(20); writeVariableData(b, v); break
    case 16: b.writeByte(24); { const list = v; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeConditionalActions(b, list[i]) }; break
    case 17: b.writeByte(25); b.writeBool(v); break
    case 18: b.writeByte(26); b.writeBool(v); break
    case 19: b.writeByte(27); writeVariableSetID(b, v); break
    case 20: b.writeByte(28); writeGUID(b, v); break
    case 21: b.writeByte(16); writeMediaAction(b, v); break
    case 22: b.writeByte(17); b.writeBool(v); break
    case 23: b.writeByte(21); b.writeFloat(v); break
    case 24: b.writeByte(22); b.writeFloat(v); break
    case 25: b.writeByte(29); b.writeString(v); break
    case 26: b.writeByte(37); b.writeBool(v); break
    case 27: b.writeByte(38); writeVariableSetID(b, v); break
    case 28: b.writeByte(42); b.writeBool(v); break
    case 29: b.writeByte(43); b.writeBool(v); break
    case 30: b.writeByte(46); writeVariableData(b, v); break
    case 31: b.writeByte(47); writeVariableData(b, v); break
    case 32: b.writeByte(39); writeAnimationTimelineAction(b, v); break
    case 33: b.writeByte(40); b.writeFloat(v); break
    case 34: b.writeByte(41); writeGUID(b, v); break
  }
}
function writePrototypeAction(b: ByteBuffer, m: T.PrototypeAction) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.PrototypeAction]
    if (v == null) continue
    const place = PrototypeAction_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, PrototypeAction_places, writePrototypeActionField)
      break
    }
    last = place
    writePrototypeActionField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodePrototypeAction(value: T.PrototypeAction): Uint8Array
export function encodePrototypeAction(value: T.PrototypeAction, buffer: ByteBuffer): void
export function encodePrototypeAction(value: T.PrototypeAction, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeAction(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeAction(source: Uint8Array | ByteBuffer): T.PrototypeAction {
  return readPrototypeAction(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readConditionalActions(b: ByteBuffer): T.ConditionalActions {
  b.enter()
  const r: T.ConditionalActions = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPrototypeAction(b); r.actions = list; break }
      case 2:
        r.condition = readVariableData(b); break
      default:
        invalidMessage(b, 'ConditionalActions')
    }
  }
}
function writeConditionalActions(b: ByteBuffer, m: T.ConditionalActions) {
  b.enter()
  if (m.actions != null) { b.writeByte(1); { const list = m.actions; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writePrototypeAction(b, list[i]) } }
  if (m.condition != null) { b.writeByte(2); writeVariableData(b, m.condition) }
  b.writeByte(0)
  b.leave()
}
export function encodeConditionalActions(value: T.ConditionalActions): Uint8Array
export function encodeConditionalActions(value: T.ConditionalActions, buffer: ByteBuffer): void
export function encodeConditionalActions(value: T.ConditionalActions, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeConditionalActions(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeConditionalActions(source: Uint8Array | ByteBuffer): T.ConditionalActions {
  return readConditionalActions(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeVariableTarget(b: ByteBuffer): T.PrototypeVariableTarget {
  const r: T.PrototypeVariableTarget = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readVariableID(b); break
      default:
        invalidMessage(b, 'PrototypeVariableTarget')
    }
  }
}
function writePrototypeVariableTarget(b: ByteBuffer, m: T.PrototypeVariableTarget) {
  if (m.id != null) { b.writeByte(1); writeVariableID(b, m.id) }
  b.writeByte(0)
}
export function encodePrototypeVariableTarget(value: T.PrototypeVariableTarget): Uint8Array
export function encodePrototypeVariableTarget(value: T.PrototypeVariableTarget, buffer: ByteBuffer): void
export function encodePrototypeVariableTarget(value: T.PrototypeVariableTarget, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeVariableTarget(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeVariableTarget(source: Uint8Array | ByteBuffer): T.PrototypeVariableTarget {
  return readPrototypeVariableTarget(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readOverlayBackgroundAppearance(b: ByteBuffer): T.OverlayBackgroundAppearance {
  const r: T.OverlayBackgroundAppearance = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = OverlayBackgroundType_names[b.readUint()]; if (v !== undefined) r.backgroundType = v; break }
      case 2:
        r.backgroundColor = readColor(b); break
      default:
        invalidMessage(b, 'OverlayBackgroundAppearance')
    }
  }
}
function writeOverlayBackgroundAppearance(b: ByteBuffer, m: T.OverlayBackgroundAppearance) {
  if (m.backgroundType != null) { b.writeByte(1); writeOverlayBackgroundType(b, m.backgroundType) }
  if (m.backgroundColor != null) { b.writeByte(2); writeColor(b, m.backgroundColor) }
  b.writeByte(0)
}
export function encodeOverlayBackgroundAppearance(value: T.OverlayBackgroundAppearance): Uint8Array
export function encodeOverlayBackgroundAppearance(value: T.OverlayBackgroundAppearance, buffer: ByteBuffer): void
export function encodeOverlayBackgroundAppearance(value: T.OverlayBackgroundAppearance, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeOverlayBackgroundAppearance(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeOverlayBackgroundAppearance(source: Uint8Array | ByteBuffer): T.OverlayBackgroundAppearance {
  return readOverlayBackgroundAppearance(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readOverlayStack(b: ByteBuffer): T.OverlayStack {
  const r: T.OverlayStack = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.gap = b.readFloat(); break
      case 2:
        r.max = b.readUint(); break
      default:
        invalidMessage(b, 'OverlayStack')
    }
  }
}
function writeOverlayStack(b: ByteBuffer, m: T.OverlayStack) {
  if (m.gap != null) { b.writeByte(1); b.writeFloat(m.gap) }
  if (m.max != null) { b.writeByte(2); b.writeUint(m.max) }
  b.writeByte(0)
}
export function encodeOverlayStack(value: T.OverlayStack): Uint8Array
export function encodeOverlayStack(value: T.OverlayStack, buffer: ByteBuffer): void
export function encodeOverlayStack(value: T.OverlayStack, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeOverlayStack(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeOverlayStack(source: Uint8Array | ByteBuffer): T.OverlayStack {
  return readOverlayStack(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeDevice(b: ByteBuffer): T.PrototypeDevice {
  const r: T.PrototypeDevice = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = PrototypeDeviceType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.size = readVector(b); break
      case 3:
        r.presetIdentifier = b.readString(); break
      case 4:
        { const v = DeviceRotation_names[b.readUint()]; if (v !== undefined) r.rotation = v; break }
      default:
        invalidMessage(b, 'PrototypeDevice')
    }
  }
}
function writePrototypeDevice(b: ByteBuffer, m: T.PrototypeDevice) {
  if (m.type != null) { b.writeByte(1); writePrototypeDeviceType(b, m.type) }
  if (m.size != null) { b.writeByte(2); writeVector(b, m.size) }
  if (m.presetIdentifier != null) { b.writeByte(3); b.writeString(m.presetIdentifier) }
  if (m.rotation != null) { b.writeByte(4); writeDeviceRotation(b, m.rotation) }
  b.writeByte(0)
}
export function encodePrototypeDevice(value: T.PrototypeDevice): Uint8Array
export function encodePrototypeDevice(value: T.PrototypeDevice, buffer: ByteBuffer): void
export function encodePrototypeDevice(value: T.PrototypeDevice, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeDevice(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeDevice(source: Uint8Array | ByteBuffer): T.PrototypeDevice {
  return readPrototypeDevice(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeStartingPoint(b: ByteBuffer): T.PrototypeStartingPoint {
  const r: T.PrototypeStartingPoint = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.name = b.readString(); break
      case 2:
        r.description = b.readString(); break
      case 3:
        r.position = b.readString(); break
      default:
        invalidMessage(b, 'PrototypeStartingPoint')
    }
  }
}
function writePrototypeStartingPoint(b: ByteBuffer, m: T.PrototypeStartingPoint) {
  if (m.name != null) { b.writeByte(1); b.writeString(m.name) }
  if (m.description != null) { b.writeByte(2); b.writeString(m.description) }
  if (m.position != null) { b.writeByte(3); b.writeString(m.position) }
  b.writeByte(0)
}
export function encodePrototypeStartingPoint(value: T.PrototypeStartingPoint): Uint8Array
export function encodePrototypeStartingPoint(value: T.PrototypeStartingPoint, buffer: ByteBuffer): void
export function encodePrototypeStartingPoint(value: T.PrototypeStartingPoint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeStartingPoint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeStartingPoint(source: Uint8Array | ByteBuffer): T.PrototypeStartingPoint {
  return readPrototypeStartingPoint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPrototypeTextInput(b: ByteBuffer): T.PrototypeTextInput {
  const r: T.PrototypeTextInput = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = PrototypeTextInputType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.maxLength = b.readUint(); break
      default:
        invalidMessage(b, 'PrototypeTextInput')
    }
  }
}
function writePrototypeTextInput(b: ByteBuffer, m: T.PrototypeTextInput) {
  if (m.type != null) { b.writeByte(1); writePrototypeTextInputType(b, m.type) }
  if (m.maxLength != null) { b.writeByte(2); b.writeUint(m.maxLength) }
  b.writeByte(0)
}
export function encodePrototypeTextInput(value: T.PrototypeTextInput): Uint8Array
export function encodePrototypeTextInput(value: T.PrototypeTextInput, buffer: ByteBuffer): void
export function encodePrototypeTextInput(value: T.PrototypeTextInput, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePrototypeTextInput(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePrototypeTextInput(source: Uint8Array | ByteBuffer): T.PrototypeTextInput {
  return readPrototypeTextInput(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDPositionMap(b: ByteBuffer): T.GUIDPositionMap {
  const r: T.GUIDPositionMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUIDPositionMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'GUIDPositionMap')
    }
  }
}
function writeGUIDPositionMap(b: ByteBuffer, m: T.GUIDPositionMap) {
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUIDPositionMapEntry(b, list[i]) } }
  b.writeByte(0)
}
export function encodeGUIDPositionMap(value: T.GUIDPositionMap): Uint8Array
export function encodeGUIDPositionMap(value: T.GUIDPositionMap, buffer: ByteBuffer): void
export function encodeGUIDPositionMap(value: T.GUIDPositionMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDPositionMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDPositionMap(source: Uint8Array | ByteBuffer): T.GUIDPositionMap {
  return readGUIDPositionMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDPositionMapEntry(b: ByteBuffer): T.GUIDPositionMapEntry {
  const r: T.GUIDPositionMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.position = b.readString(); break
      default:
        invalidMessage(b, 'GUIDPositionMapEntry')
    }
  }
}
function writeGUIDPositionMapEntry(b: ByteBuffer, m: T.GUIDPositionMapEntry) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.position != null) { b.writeByte(2); b.writeString(m.position) }
  b.writeByte(0)
}
export function encodeGUIDPositionMapEntry(value: T.GUIDPositionMapEntry): Uint8Array
export function encodeGUIDPositionMapEntry(value: T.GUIDPositionMapEntry, buffer: ByteBuffer): void
export function encodeGUIDPositionMapEntry(value: T.GUIDPositionMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDPositionMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDPositionMapEntry(source: Uint8Array | ByteBuffer): T.GUIDPositionMapEntry {
  return readGUIDPositionMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDGridTrackSizeMap(b: ByteBuffer): T.GUIDGridTrackSizeMap {
  const r: T.GUIDGridTrackSizeMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGUIDGridTrackSizeMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'GUIDGridTrackSizeMap')
    }
  }
}
function writeGUIDGridTrackSizeMap(b: ByteBuffer, m: T.GUIDGridTrackSizeMap) {
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGUIDGridTrackSizeMapEntry(b, list[i]) } }
  b.writeByte(0)
}
export function encodeGUIDGridTrackSizeMap(value: T.GUIDGridTrackSizeMap): Uint8Array
export function encodeGUIDGridTrackSizeMap(value: T.GUIDGridTrackSizeMap, buffer: ByteBuffer): void
export function encodeGUIDGridTrackSizeMap(value: T.GUIDGridTrackSizeMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDGridTrackSizeMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDGridTrackSizeMap(source: Uint8Array | ByteBuffer): T.GUIDGridTrackSizeMap {
  return readGUIDGridTrackSizeMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGUIDGridTrackSizeMapEntry(b: ByteBuffer): T.GUIDGridTrackSizeMapEntry {
  const r: T.GUIDGridTrackSizeMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.trackSize = readGridTrackSize(b); break
      default:
        invalidMessage(b, 'GUIDGridTrackSizeMapEntry')
    }
  }
}
function writeGUIDGridTrackSizeMapEntry(b: ByteBuffer, m: T.GUIDGridTrackSizeMapEntry) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.trackSize != null) { b.writeByte(2); writeGridTrackSize(b, m.trackSize) }
  b.writeByte(0)
}
export function encodeGUIDGridTrackSizeMapEntry(value: T.GUIDGridTrackSizeMapEntry): Uint8Array
export function encodeGUIDGridTrackSizeMapEntry(value: T.GUIDGridTrackSizeMapEntry, buffer: ByteBuffer): void
export function encodeGUIDGridTrackSizeMapEntry(value: T.GUIDGridTrackSizeMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGUIDGridTrackSizeMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGUIDGridTrackSizeMapEntry(source: Uint8Array | ByteBuffer): T.GUIDGridTrackSizeMapEntry {
  return readGUIDGridTrackSizeMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGridTrackSize(b: ByteBuffer): T.GridTrackSize {
  const r: T.GridTrackSize = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.minSizing = readGridTrackSizingFunction(b); break
      case 2:
        r.maxSizing = readGridTrackSizingFunction(b); break
      default:
        invalidMessage(b, 'GridTrackSize')
    }
  }
}
function writeGridTrackSize(b: ByteBuffer, m: T.GridTrackSize) {
  if (m.minSizing != null) { b.writeByte(1); writeGridTrackSizingFunction(b, m.minSizing) }
  if (m.maxSizing != null) { b.writeByte(2); writeGridTrackSizingFunction(b, m.maxSizing) }
  b.writeByte(0)
}
export function encodeGridTrackSize(value: T.GridTrackSize): Uint8Array
export function encodeGridTrackSize(value: T.GridTrackSize, buffer: ByteBuffer): void
export function encodeGridTrackSize(value: T.GridTrackSize, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGridTrackSize(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGridTrackSize(source: Uint8Array | ByteBuffer): T.GridTrackSize {
  return readGridTrackSize(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGridTrackSizingFunction(b: ByteBuffer): T.GridTrackSizingFunction {
  const r: T.GridTrackSizingFunction = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = GridTrackSizingType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.value = b.readFloat(); break
      default:
        invalidMessage(b, 'GridTrackSizingFunction')
    }
  }
}
function writeGridTrackSizingFunction(b: ByteBuffer, m: T.GridTrackSizingFunction) {
  if (m.type != null) { b.writeByte(1); writeGridTrackSizingType(b, m.type) }
  if (m.value != null) { b.writeByte(2); b.writeFloat(m.value) }
  b.writeByte(0)
}
export function encodeGridTrackSizingFunction(value: T.GridTrackSizingFunction): Uint8Array
export function encodeGridTrackSizingFunction(value: T.GridTrackSizingFunction, buffer: ByteBuffer): void
export function encodeGridTrackSizingFunction(value: T.GridTrackSizingFunction, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGridTrackSizingFunction(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGridTrackSizingFunction(source: Uint8Array | ByteBuffer): T.GridTrackSizingFunction {
  return readGridTrackSizingFunction(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAssetRef(b: ByteBuffer): T.AssetRef {
  const r: T.AssetRef = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.key = b.readString(); break
      case 2:
        r.version = b.readString(); break
      default:
        invalidMessage(b, 'AssetRef')
    }
  }
}
function writeAssetRef(b: ByteBuffer, m: T.AssetRef) {
  if (m.key != null) { b.writeByte(1); b.writeString(m.key) }
  if (m.version != null) { b.writeByte(2); b.writeString(m.version) }
  b.writeByte(0)
}
export function encodeAssetRef(value: T.AssetRef): Uint8Array
export function encodeAssetRef(value: T.AssetRef, buffer: ByteBuffer): void
export function encodeAssetRef(value: T.AssetRef, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAssetRef(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAssetRef(source: Uint8Array | ByteBuffer): T.AssetRef {
  return readAssetRef(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableID(b: ByteBuffer): T.VariableID {
  const r: T.VariableID = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'VariableID')
    }
  }
}
function writeVariableID(b: ByteBuffer, m: T.VariableID) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeVariableID(value: T.VariableID): Uint8Array
export function encodeVariableID(value: T.VariableID, buffer: ByteBuffer): void
export function encodeVariableID(value: T.VariableID, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableID(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableID(source: Uint8Array | ByteBuffer): T.VariableID {
  return readVariableID(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableSetID(b: ByteBuffer): T.VariableSetID {
  const r: T.VariableSetID = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'VariableSetID')
    }
  }
}
function writeVariableSetID(b: ByteBuffer, m: T.VariableSetID) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeVariableSetID(value: T.VariableSetID): Uint8Array
export function encodeVariableSetID(value: T.VariableSetID, buffer: ByteBuffer): void
export function encodeVariableSetID(value: T.VariableSetID, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableSetID(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableSetID(source: Uint8Array | ByteBuffer): T.VariableSetID {
  return readVariableSetID(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readStyleId(b: ByteBuffer): T.StyleId {
  const r: T.StyleId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'StyleId')
    }
  }
}
function writeStyleId(b: ByteBuffer, m: T.StyleId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeStyleId(value: T.StyleId): Uint8Array
export function encodeStyleId(value: T.StyleId, buffer: ByteBuffer): void
export function encodeStyleId(value: T.StyleId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeStyleId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeStyleId(source: Uint8Array | ByteBuffer): T.StyleId {
  return readStyleId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSymbolId(b: ByteBuffer): T.SymbolId {
  const r: T.SymbolId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'SymbolId')
    }
  }
}
function writeSymbolId(b: ByteBuffer, m: T.SymbolId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeSymbolId(value: T.SymbolId): Uint8Array
export function encodeSymbolId(value: T.SymbolId, buffer: ByteBuffer): void
export function encodeSymbolId(value: T.SymbolId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSymbolId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSymbolId(source: Uint8Array | ByteBuffer): T.SymbolId {
  return readSymbolId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableData(b: ByteBuffer): T.VariableData {
  b.enter()
  const r: T.VariableData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.value = readVariableAnyValue(b); break
      case 2:
        { const v = VariableDataType_names[b.readUint()]; if (v !== undefined) r.dataType = v; break }
      case 3:
        { const v = VariableResolvedDataType_names[b.readUint()]; if (v !== undefined) r.resolvedDataType = v; break }
      default:
        invalidMessage(b, 'VariableData')
    }
  }
}
function writeVariableData(b: ByteBuffer, m: T.VariableData) {
  b.enter()
  if (m.value != null) { b.writeByte(1); writeVariableAnyValue(b, m.value) }
  if (m.dataType != null) { b.writeByte(2); writeVariableDataType(b, m.dataType) }
  if (m.resolvedDataType != null) { b.writeByte(3); writeVariableResolvedDataType(b, m.resolvedDataType) }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableData(value: T.VariableData): Uint8Array
export function encodeVariableData(value: T.VariableData, buffer: ByteBuffer): void
export function encodeVariableData(value: T.VariableData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableData(source: Uint8Array | ByteBuffer): T.VariableData {
  return readVariableData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableAnyValue(b: ByteBuffer): T.VariableAnyValue {
  b.enter()
  const r: T.VariableAnyValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.boolValue = b.readBool(); break
      case 2:
        r.textValue = b.readString(); break
      case 3:
        r.floatValue = b.readFloat(); break
      case 4:
        r.alias = readVariableID(b); break
      case 5:
        r.colorValue = readColor(b); break
      case 6:
        r.expressionValue = readExpression(b); break
      case 7:
        r.mapValue = readVariableMap(b); break
      case 8:
        r.symbolIdValue = readSymbolId(b); break
      case 9:
        r.fontStyleValue = readVariableFontStyle(b); break
      case 10:
        r.textDataValue = readTextData(b); break
      case 13:
        r.propRefValue = readPropRefValue(b); break
      case 18:
        r.slotContentIdValue = readSlotContentId(b); break
      case 21:
        r.easingValue = readEasingData(b); break
      case 19:
        r.keyframeTrackIdValue = readKeyframeTrackId(b); break
      case 20:
        r.keyframeTrackParameterValue = readKeyframeTrackParameterValue(b); break
      default:
        if (id > 21) invalidMessage(b, 'VariableAnyValue')
        b.readByte() // retired
    }
  }
}
const VariableAnyValue_places = new FieldPlaces(['boolValue', 'textValue', 'floatValue', 'alias', 'colorValue', 'expressionValue', 'mapValue', 'symbolIdValue',
  'fontStyleValue', 'textDataValue', 'propRefValue', 'slotContentIdValue', 'easingValue', 'keyframeTrackIdValue',
  'keyframeTrackParameterValue'])
function writeVariableAnyValueField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); b.writeBool(v); break
    case 1: b.writeByte(2); b.writeString(v); break
    case 2: b.writeByte(3); b.writeFloat(v); break
    case 3: b.writeByte(4); writeVariableID(b, v); break
    case 4: b.writeByte(5); writeColor(b, v); break
    case 5: b.writeByte(6); writeExpression(b, v); break
    case 6: b.writeByte(7); writeVariableMap(b, v); break
    case 7: b.writeByte(8); writeSymbolId(b, v); break
    case 8: b.writeByte(9); writeVariableFontStyle(b, v); break
    case 9: b.writeByte(10); writeTextData(b, v); break
    case 10: b.writeByte(13); writePropRefValue(b, v); break
    case 11: b.writeByte(18); writeSlotContentId(b, v); break
    case 12: b.writeByte(21); writeEasingData(b, v); break
    case 13: b.writeByte(19); writeKeyframeTrackId(b, v); break
    case 14: b.writeByte(20); writeKeyframeTrackParameterValue(b, v); break
  }
}
function writeVariableAnyValue(b: ByteBuffer, m: T.VariableAnyValue) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.VariableAnyValue]
    if (v == null) continue
    const place = VariableAnyValue_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, VariableAnyValue_places, writeVariableAnyValueField)
      break
    }
    last = place
    writeVariableAnyValueField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableAnyValue(value: T.VariableAnyValue): Uint8Array
export function encodeVariableAnyValue(value: T.VariableAnyValue, buffer: ByteBuffer): void
export function encodeVariableAnyValue(value: T.VariableAnyValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableAnyValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableAnyValue(source: Uint8Array | ByteBuffer): T.VariableAnyValue {
  return readVariableAnyValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readExpression(b: ByteBuffer): T.Expression {
  b.enter()
  const r: T.Expression = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const v = ExpressionFunction_names[b.readUint()]; if (v !== undefined) r.expressionFunction = v; break }
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableData(b); r.expressionArguments = list; break }
      default:
        invalidMessage(b, 'Expression')
    }
  }
}
function writeExpression(b: ByteBuffer, m: T.Expression) {
  b.enter()
  if (m.expressionFunction != null) { b.writeByte(1); writeExpressionFunction(b, m.expressionFunction) }
  if (m.expressionArguments != null) { b.writeByte(2); { const list = m.expressionArguments; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableData(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeExpression(value: T.Expression): Uint8Array
export function encodeExpression(value: T.Expression, buffer: ByteBuffer): void
export function encodeExpression(value: T.Expression, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeExpression(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeExpression(source: Uint8Array | ByteBuffer): T.Expression {
  return readExpression(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableMap(b: ByteBuffer): T.VariableMap {
  b.enter()
  const r: T.VariableMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableMapValue(b); r.values = list; break }
      default:
        invalidMessage(b, 'VariableMap')
    }
  }
}
function writeVariableMap(b: ByteBuffer, m: T.VariableMap) {
  b.enter()
  if (m.values != null) { b.writeByte(1); { const list = m.values; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableMapValue(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableMap(value: T.VariableMap): Uint8Array
export function encodeVariableMap(value: T.VariableMap, buffer: ByteBuffer): void
export function encodeVariableMap(value: T.VariableMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableMap(source: Uint8Array | ByteBuffer): T.VariableMap {
  return readVariableMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableMapValue(b: ByteBuffer): T.VariableMapValue {
  b.enter()
  const r: T.VariableMapValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.key = b.readString(); break
      case 2:
        r.value = readVariableData(b); break
      case 3:
        r.guidKey = readGUID(b); break
      default:
        invalidMessage(b, 'VariableMapValue')
    }
  }
}
function writeVariableMapValue(b: ByteBuffer, m: T.VariableMapValue) {
  b.enter()
  if (m.key != null) { b.writeByte(1); b.writeString(m.key) }
  if (m.value != null) { b.writeByte(2); writeVariableData(b, m.value) }
  if (m.guidKey != null) { b.writeByte(3); writeGUID(b, m.guidKey) }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableMapValue(value: T.VariableMapValue): Uint8Array
export function encodeVariableMapValue(value: T.VariableMapValue, buffer: ByteBuffer): void
export function encodeVariableMapValue(value: T.VariableMapValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableMapValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableMapValue(source: Uint8Array | ByteBuffer): T.VariableMapValue {
  return readVariableMapValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableFontStyle(b: ByteBuffer): T.VariableFontStyle {
  b.enter()
  const r: T.VariableFontStyle = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.asString = readVariableData(b); break
      case 2:
        r.asFloat = readVariableData(b); break
      case 3:
        r.asVariations = readVariableData(b); break
      default:
        invalidMessage(b, 'VariableFontStyle')
    }
  }
}
function writeVariableFontStyle(b: ByteBuffer, m: T.VariableFontStyle) {
  b.enter()
  if (m.asString != null) { b.writeByte(1); writeVariableData(b, m.asString) }
  if (m.asFloat != null) { b.writeByte(2); writeVariableData(b, m.asFloat) }
  if (m.asVariations != null) { b.writeByte(3); writeVariableData(b, m.asVariations) }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableFontStyle(value: T.VariableFontStyle): Uint8Array
export function encodeVariableFontStyle(value: T.VariableFontStyle, buffer: ByteBuffer): void
export function encodeVariableFontStyle(value: T.VariableFontStyle, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableFontStyle(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableFontStyle(source: Uint8Array | ByteBuffer): T.VariableFontStyle {
  return readVariableFontStyle(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPropRefValue(b: ByteBuffer): T.PropRefValue {
  const r: T.PropRefValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.defId = readGUID(b); break
      default:
        invalidMessage(b, 'PropRefValue')
    }
  }
}
function writePropRefValue(b: ByteBuffer, m: T.PropRefValue) {
  if (m.defId != null) { b.writeByte(1); writeGUID(b, m.defId) }
  b.writeByte(0)
}
export function encodePropRefValue(value: T.PropRefValue): Uint8Array
export function encodePropRefValue(value: T.PropRefValue, buffer: ByteBuffer): void
export function encodePropRefValue(value: T.PropRefValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePropRefValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePropRefValue(source: Uint8Array | ByteBuffer): T.PropRefValue {
  return readPropRefValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSlotContentId(b: ByteBuffer): T.SlotContentId {
  const r: T.SlotContentId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      default:
        invalidMessage(b, 'SlotContentId')
    }
  }
}
function writeSlotContentId(b: ByteBuffer, m: T.SlotContentId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  b.writeByte(0)
}
export function encodeSlotContentId(value: T.SlotContentId): Uint8Array
export function encodeSlotContentId(value: T.SlotContentId, buffer: ByteBuffer): void
export function encodeSlotContentId(value: T.SlotContentId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSlotContentId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSlotContentId(source: Uint8Array | ByteBuffer): T.SlotContentId {
  return readSlotContentId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableDataMap(b: ByteBuffer): T.VariableDataMap {
  b.enter()
  const r: T.VariableDataMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableDataMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'VariableDataMap')
    }
  }
}
function writeVariableDataMap(b: ByteBuffer, m: T.VariableDataMap) {
  b.enter()
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableDataMapEntry(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableDataMap(value: T.VariableDataMap): Uint8Array
export function encodeVariableDataMap(value: T.VariableDataMap, buffer: ByteBuffer): void
export function encodeVariableDataMap(value: T.VariableDataMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableDataMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableDataMap(source: Uint8Array | ByteBuffer): T.VariableDataMap {
  return readVariableDataMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableDataMapEntry(b: ByteBuffer): T.VariableDataMapEntry {
  b.enter()
  const r: T.VariableDataMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 2:
        r.variableData = readVariableData(b); break
      case 3:
        { const v = VariableField_names[b.readUint()]; if (v !== undefined) r.variableField = v; break }
      default:
        if (id > 3) invalidMessage(b, 'VariableDataMapEntry')
        b.readByte() // retired
    }
  }
}
function writeVariableDataMapEntry(b: ByteBuffer, m: T.VariableDataMapEntry) {
  b.enter()
  if (m.variableData != null) { b.writeByte(2); writeVariableData(b, m.variableData) }
  if (m.variableField != null) { b.writeByte(3); writeVariableField(b, m.variableField) }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableDataMapEntry(value: T.VariableDataMapEntry): Uint8Array
export function encodeVariableDataMapEntry(value: T.VariableDataMapEntry, buffer: ByteBuffer): void
export function encodeVariableDataMapEntry(value: T.VariableDataMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableDataMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableDataMapEntry(source: Uint8Array | ByteBuffer): T.VariableDataMapEntry {
  return readVariableDataMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableDataValues(b: ByteBuffer): T.VariableDataValues {
  b.enter()
  const r: T.VariableDataValues = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableDataValuesEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'VariableDataValues')
    }
  }
}
function writeVariableDataValues(b: ByteBuffer, m: T.VariableDataValues) {
  b.enter()
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableDataValuesEntry(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableDataValues(value: T.VariableDataValues): Uint8Array
export function encodeVariableDataValues(value: T.VariableDataValues, buffer: ByteBuffer): void
export function encodeVariableDataValues(value: T.VariableDataValues, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableDataValues(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableDataValues(source: Uint8Array | ByteBuffer): T.VariableDataValues {
  return readVariableDataValues(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableDataValuesEntry(b: ByteBuffer): T.VariableDataValuesEntry {
  b.enter()
  const r: T.VariableDataValuesEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.modeID = readGUID(b); break
      case 2:
        r.variableData = readVariableData(b); break
      default:
        invalidMessage(b, 'VariableDataValuesEntry')
    }
  }
}
function writeVariableDataValuesEntry(b: ByteBuffer, m: T.VariableDataValuesEntry) {
  b.enter()
  if (m.modeID != null) { b.writeByte(1); writeGUID(b, m.modeID) }
  if (m.variableData != null) { b.writeByte(2); writeVariableData(b, m.variableData) }
  b.writeByte(0)
  b.leave()
}
export function encodeVariableDataValuesEntry(value: T.VariableDataValuesEntry): Uint8Array
export function encodeVariableDataValuesEntry(value: T.VariableDataValuesEntry, buffer: ByteBuffer): void
export function encodeVariableDataValuesEntry(value: T.VariableDataValuesEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableDataValuesEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableDataValuesEntry(source: Uint8Array | ByteBuffer): T.VariableDataValuesEntry {
  return readVariableDataValuesEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableSetMode(b: ByteBuffer): T.VariableSetMode {
  const r: T.VariableSetMode = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.name = b.readString(); break
      case 3:
        r.sortPosition = b.readString(); break
      case 4:
        r.parentVariableSetId = readVariableSetID(b); break
      case 5:
        r.parentModeId = readGUID(b); break
      default:
        invalidMessage(b, 'VariableSetMode')
    }
  }
}
function writeVariableSetMode(b: ByteBuffer, m: T.VariableSetMode) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.name != null) { b.writeByte(2); b.writeString(m.name) }
  if (m.sortPosition != null) { b.writeByte(3); b.writeString(m.sortPosition) }
  if (m.parentVariableSetId != null) { b.writeByte(4); writeVariableSetID(b, m.parentVariableSetId) }
  if (m.parentModeId != null) { b.writeByte(5); writeGUID(b, m.parentModeId) }
  b.writeByte(0)
}
export function encodeVariableSetMode(value: T.VariableSetMode): Uint8Array
export function encodeVariableSetMode(value: T.VariableSetMode, buffer: ByteBuffer): void
export function encodeVariableSetMode(value: T.VariableSetMode, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableSetMode(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableSetMode(source: Uint8Array | ByteBuffer): T.VariableSetMode {
  return readVariableSetMode(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableModeBySetMap(b: ByteBuffer): T.VariableModeBySetMap {
  const r: T.VariableModeBySetMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readVariableModeBySetMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'VariableModeBySetMap')
    }
  }
}
function writeVariableModeBySetMap(b: ByteBuffer, m: T.VariableModeBySetMap) {
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeVariableModeBySetMapEntry(b, list[i]) } }
  b.writeByte(0)
}
export function encodeVariableModeBySetMap(value: T.VariableModeBySetMap): Uint8Array
export function encodeVariableModeBySetMap(value: T.VariableModeBySetMap, buffer: ByteBuffer): void
export function encodeVariableModeBySetMap(value: T.VariableModeBySetMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableModeBySetMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableModeBySetMap(source: Uint8Array | ByteBuffer): T.VariableModeBySetMap {
  return readVariableModeBySetMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableModeBySetMapEntry(b: ByteBuffer): T.VariableModeBySetMapEntry {
  const r: T.VariableModeBySetMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.variableSetID = readVariableSetID(b); break
      case 2:
        r.variableModeID = readGUID(b); break
      case 3:
        r.variableSetExtensionID = readVariableSetID(b); break
      default:
        invalidMessage(b, 'VariableModeBySetMapEntry')
    }
  }
}
function writeVariableModeBySetMapEntry(b: ByteBuffer, m: T.VariableModeBySetMapEntry) {
  if (m.variableSetID != null) { b.writeByte(1); writeVariableSetID(b, m.variableSetID) }
  if (m.variableModeID != null) { b.writeByte(2); writeGUID(b, m.variableModeID) }
  if (m.variableSetExtensionID != null) { b.writeByte(3); writeVariableSetID(b, m.variableSetExtensionID) }
  b.writeByte(0)
}
export function encodeVariableModeBySetMapEntry(value: T.VariableModeBySetMapEntry): Uint8Array
export function encodeVariableModeBySetMapEntry(value: T.VariableModeBySetMapEntry, buffer: ByteBuffer): void
export function encodeVariableModeBySetMapEntry(value: T.VariableModeBySetMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableModeBySetMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableModeBySetMapEntry(source: Uint8Array | ByteBuffer): T.VariableModeBySetMapEntry {
  return readVariableModeBySetMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnimationPresetId(b: ByteBuffer): T.AnimationPresetId {
  const r: T.AnimationPresetId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'AnimationPresetId')
    }
  }
}
function writeAnimationPresetId(b: ByteBuffer, m: T.AnimationPresetId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeAnimationPresetId(value: T.AnimationPresetId): Uint8Array
export function encodeAnimationPresetId(value: T.AnimationPresetId, buffer: ByteBuffer): void
export function encodeAnimationPresetId(value: T.AnimationPresetId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnimationPresetId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnimationPresetId(source: Uint8Array | ByteBuffer): T.AnimationPresetId {
  return readAnimationPresetId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeTrackId(b: ByteBuffer): T.KeyframeTrackId {
  const r: T.KeyframeTrackId = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.guid = readGUID(b); break
      case 2:
        r.assetRef = readAssetRef(b); break
      default:
        invalidMessage(b, 'KeyframeTrackId')
    }
  }
}
function writeKeyframeTrackId(b: ByteBuffer, m: T.KeyframeTrackId) {
  if (m.guid != null) { b.writeByte(1); writeGUID(b, m.guid) }
  if (m.assetRef != null) { b.writeByte(2); writeAssetRef(b, m.assetRef) }
  b.writeByte(0)
}
export function encodeKeyframeTrackId(value: T.KeyframeTrackId): Uint8Array
export function encodeKeyframeTrackId(value: T.KeyframeTrackId, buffer: ByteBuffer): void
export function encodeKeyframeTrackId(value: T.KeyframeTrackId, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeTrackId(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeTrackId(source: Uint8Array | ByteBuffer): T.KeyframeTrackId {
  return readKeyframeTrackId(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGeneratedAnimationPreset(b: ByteBuffer): T.GeneratedAnimationPreset {
  const r: T.GeneratedAnimationPreset = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.animationPresetId = readAnimationPresetId(b); break
      case 2:
        r.instanceId = readGUID(b); break
      case 3:
        r.sortPosition = b.readString(); break
      default:
        invalidMessage(b, 'GeneratedAnimationPreset')
    }
  }
}
function writeGeneratedAnimationPreset(b: ByteBuffer, m: T.GeneratedAnimationPreset) {
  if (m.animationPresetId != null) { b.writeByte(1); writeAnimationPresetId(b, m.animationPresetId) }
  if (m.instanceId != null) { b.writeByte(2); writeGUID(b, m.instanceId) }
  if (m.sortPosition != null) { b.writeByte(3); b.writeString(m.sortPosition) }
  b.writeByte(0)
}
export function encodeGeneratedAnimationPreset(value: T.GeneratedAnimationPreset): Uint8Array
export function encodeGeneratedAnimationPreset(value: T.GeneratedAnimationPreset, buffer: ByteBuffer): void
export function encodeGeneratedAnimationPreset(value: T.GeneratedAnimationPreset, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGeneratedAnimationPreset(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGeneratedAnimationPreset(source: Uint8Array | ByteBuffer): T.GeneratedAnimationPreset {
  return readGeneratedAnimationPreset(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEasingData(b: ByteBuffer): T.EasingData {
  const r: T.EasingData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = EasingType_names[b.readUint()]; if (v !== undefined) r.easingType = v; break }
      case 2:
        r.easingValue = readTransitionEasingAnyValue(b); break
      default:
        invalidMessage(b, 'EasingData')
    }
  }
}
function writeEasingData(b: ByteBuffer, m: T.EasingData) {
  if (m.easingType != null) { b.writeByte(1); writeEasingType(b, m.easingType) }
  if (m.easingValue != null) { b.writeByte(2); writeTransitionEasingAnyValue(b, m.easingValue) }
  b.writeByte(0)
}
export function encodeEasingData(value: T.EasingData): Uint8Array
export function encodeEasingData(value: T.EasingData, buffer: ByteBuffer): void
export function encodeEasingData(value: T.EasingData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEasingData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEasingData(source: Uint8Array | ByteBuffer): T.EasingData {
  return readEasingData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTransitionEasingAnyValue(b: ByteBuffer): T.TransitionEasingAnyValue {
  const r: T.TransitionEasingAnyValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.springEasing = readSpringParams(b); break
      case 2:
        r.bezierEasing = readBezierHandles(b); break
      default:
        invalidMessage(b, 'TransitionEasingAnyValue')
    }
  }
}
function writeTransitionEasingAnyValue(b: ByteBuffer, m: T.TransitionEasingAnyValue) {
  if (m.springEasing != null) { b.writeByte(1); writeSpringParams(b, m.springEasing) }
  if (m.bezierEasing != null) { b.writeByte(2); writeBezierHandles(b, m.bezierEasing) }
  b.writeByte(0)
}
export function encodeTransitionEasingAnyValue(value: T.TransitionEasingAnyValue): Uint8Array
export function encodeTransitionEasingAnyValue(value: T.TransitionEasingAnyValue, buffer: ByteBuffer): void
export function encodeTransitionEasingAnyValue(value: T.TransitionEasingAnyValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTransitionEasingAnyValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTransitionEasingAnyValue(source: Uint8Array | ByteBuffer): T.TransitionEasingAnyValue {
  return readTransitionEasingAnyValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSpringParams(b: ByteBuffer): T.SpringParams {
  const r: T.SpringParams = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.stiffness = b.readFloat(); break
      case 2:
        r.damping = b.readFloat(); break
      case 3:
        r.mass = b.readFloat(); break
      case 4:
        { const v = SpringType_names[b.readUint()]; if (v !== undefined) r.springType = v; break }
      default:
        invalidMessage(b, 'SpringParams')
    }
  }
}
function writeSpringParams(b: ByteBuffer, m: T.SpringParams) {
  if (m.stiffness != null) { b.writeByte(1); b.writeFloat(m.stiffness) }
  if (m.damping != null) { b.writeByte(2); b.writeFloat(m.damping) }
  if (m.mass != null) { b.writeByte(3); b.writeFloat(m.mass) }
  if (m.springType != null) { b.writeByte(4); writeSpringType(b, m.springType) }
  b.writeByte(0)
}
export function encodeSpringParams(value: T.SpringParams): Uint8Array
export function encodeSpringParams(value: T.SpringParams, buffer: ByteBuffer): void
export function encodeSpringParams(value: T.SpringParams, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSpringParams(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSpringParams(source: Uint8Array | ByteBuffer): T.SpringParams {
  return readSpringParams(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readBezierHandles(b: ByteBuffer): T.BezierHandles {
  const r: T.BezierHandles = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.p1x = b.readFloat(); break
      case 2:
        r.p1y = b.readFloat(); break
      case 3:
        r.p2x = b.readFloat(); break
      case 4:
        r.p2y = b.readFloat(); break
      default:
        invalidMessage(b, 'BezierHandles')
    }
  }
}
function writeBezierHandles(b: ByteBuffer, m: T.BezierHandles) {
  if (m.p1x != null) { b.writeByte(1); b.writeFloat(m.p1x) }
  if (m.p1y != null) { b.writeByte(2); b.writeFloat(m.p1y) }
  if (m.p2x != null) { b.writeByte(3); b.writeFloat(m.p2x) }
  if (m.p2y != null) { b.writeByte(4); b.writeFloat(m.p2y) }
  b.writeByte(0)
}
export function encodeBezierHandles(value: T.BezierHandles): Uint8Array
export function encodeBezierHandles(value: T.BezierHandles, buffer: ByteBuffer): void
export function encodeBezierHandles(value: T.BezierHandles, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeBezierHandles(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeBezierHandles(source: Uint8Array | ByteBuffer): T.BezierHandles {
  return readBezierHandles(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readFrameRate(b: ByteBuffer): T.FrameRate {
  const r: T.FrameRate = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.numerator = b.readUint(); break
      case 2:
        r.denominator = b.readUint(); break
      default:
        invalidMessage(b, 'FrameRate')
    }
  }
}
function writeFrameRate(b: ByteBuffer, m: T.FrameRate) {
  if (m.numerator != null) { b.writeByte(1); b.writeUint(m.numerator) }
  if (m.denominator != null) { b.writeByte(2); b.writeUint(m.denominator) }
  b.writeByte(0)
}
export function encodeFrameRate(value: T.FrameRate): Uint8Array
export function encodeFrameRate(value: T.FrameRate, buffer: ByteBuffer): void
export function encodeFrameRate(value: T.FrameRate, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeFrameRate(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeFrameRate(source: Uint8Array | ByteBuffer): T.FrameRate {
  return readFrameRate(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTRSSTransform2D(b: ByteBuffer): T.TRSSTransform2D {
  const r: T.TRSSTransform2D = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.translation = readVector(b); break
      case 2:
        r.rotation = b.readFloat(); break
      case 3:
        r.scale = readVector(b); break
      case 4:
        r.shearX = b.readFloat(); break
      default:
        invalidMessage(b, 'TRSSTransform2D')
    }
  }
}
function writeTRSSTransform2D(b: ByteBuffer, m: T.TRSSTransform2D) {
  if (m.translation != null) { b.writeByte(1); writeVector(b, m.translation) }
  if (m.rotation != null) { b.writeByte(2); b.writeFloat(m.rotation) }
  if (m.scale != null) { b.writeByte(3); writeVector(b, m.scale) }
  if (m.shearX != null) { b.writeByte(4); b.writeFloat(m.shearX) }
  b.writeByte(0)
}
export function encodeTRSSTransform2D(value: T.TRSSTransform2D): Uint8Array
export function encodeTRSSTransform2D(value: T.TRSSTransform2D, buffer: ByteBuffer): void
export function encodeTRSSTransform2D(value: T.TRSSTransform2D, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTRSSTransform2D(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTRSSTransform2D(source: Uint8Array | ByteBuffer): T.TRSSTransform2D {
  return readTRSSTransform2D(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTransformOrigin(b: ByteBuffer): T.TransformOrigin {
  const r: T.TransformOrigin = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.x = readNumber(b); break
      case 2:
        r.y = readNumber(b); break
      default:
        invalidMessage(b, 'TransformOrigin')
    }
  }
}
function writeTransformOrigin(b: ByteBuffer, m: T.TransformOrigin) {
  if (m.x != null) { b.writeByte(1); writeNumber(b, m.x) }
  if (m.y != null) { b.writeByte(2); writeNumber(b, m.y) }
  b.writeByte(0)
}
export function encodeTransformOrigin(value: T.TransformOrigin): Uint8Array
export function encodeTransformOrigin(value: T.TransformOrigin, buffer: ByteBuffer): void
export function encodeTransformOrigin(value: T.TransformOrigin, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTransformOrigin(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTransformOrigin(source: Uint8Array | ByteBuffer): T.TransformOrigin {
  return readTransformOrigin(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeValueData(b: ByteBuffer): T.KeyframeValueData {
  b.enter()
  const r: T.KeyframeValueData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.value = readKeyframeAnyValue(b); break
      case 2:
        { const v = KeyframeValueType_names[b.readUint()]; if (v !== undefined) r.valueType = v; break }
      default:
        invalidMessage(b, 'KeyframeValueData')
    }
  }
}
function writeKeyframeValueData(b: ByteBuffer, m: T.KeyframeValueData) {
  b.enter()
  if (m.value != null) { b.writeByte(1); writeKeyframeAnyValue(b, m.value) }
  if (m.valueType != null) { b.writeByte(2); writeKeyframeValueType(b, m.valueType) }
  b.writeByte(0)
  b.leave()
}
export function encodeKeyframeValueData(value: T.KeyframeValueData): Uint8Array
export function encodeKeyframeValueData(value: T.KeyframeValueData, buffer: ByteBuffer): void
export function encodeKeyframeValueData(value: T.KeyframeValueData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeValueData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeValueData(source: Uint8Array | ByteBuffer): T.KeyframeValueData {
  return readKeyframeValueData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeAnyValue(b: ByteBuffer): T.KeyframeAnyValue {
  b.enter()
  const r: T.KeyframeAnyValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.floatValue = b.readFloat(); break
      case 2:
        r.colorValue = readColor(b); break
      case 3:
        r.textDataValue = readTextData(b); break
      case 4:
        r.vectorValue = readVector(b); break
      case 5:
        r.boolValue = b.readBool(); break
      case 6:
        r.circleValue = readCircle(b); break
      case 7:
        r.lineValue = readLine(b); break
      case 8:
        r.circlePointValue = readCirclePoint(b); break
      case 9:
        r.colorPointValue = readColorPoint(b); break
      case 10:
        r.gradientParameterValue = readGradientParameterValue(b); break
      case 11:
        r.paintValue = readPaint(b); break
      case 12:
        r.rotation3DValue = readRotation3D(b); break
      default:
        invalidMessage(b, 'KeyframeAnyValue')
    }
  }
}
function writeKeyframeAnyValue(b: ByteBuffer, m: T.KeyframeAnyValue) {
  b.enter()
  if (m.floatValue != null) { b.writeByte(1); b.writeFloat(m.floatValue) }
  if (m.colorValue != null) { b.writeByte(2); writeColor(b, m.colorValue) }
  if (m.textDataValue != null) { b.writeByte(3); writeTextData(b, m.textDataValue) }
  if (m.vectorValue != null) { b.writeByte(4); writeVector(b, m.vectorValue) }
  if (m.boolValue != null) { b.writeByte(5); b.writeBool(m.boolValue) }
  if (m.circleValue != null) { b.writeByte(6); writeCircle(b, m.circleValue) }
  if (m.lineValue != null) { b.writeByte(7); writeLine(b, m.lineValue) }
  if (m.circlePointValue != null) { b.writeByte(8); writeCirclePoint(b, m.circlePointValue) }
  if (m.colorPointValue != null) { b.writeByte(9); writeColorPoint(b, m.colorPointValue) }
  if (m.gradientParameterValue != null) { b.writeByte(10); writeGradientParameterValue(b, m.gradientParameterValue) }
  if (m.paintValue != null) { b.writeByte(11); writePaint(b, m.paintValue) }
  if (m.rotation3DValue != null) { b.writeByte(12); writeRotation3D(b, m.rotation3DValue) }
  b.writeByte(0)
  b.leave()
}
export function encodeKeyframeAnyValue(value: T.KeyframeAnyValue): Uint8Array
export function encodeKeyframeAnyValue(value: T.KeyframeAnyValue, buffer: ByteBuffer): void
export function encodeKeyframeAnyValue(value: T.KeyframeAnyValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeAnyValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeAnyValue(source: Uint8Array | ByteBuffer): T.KeyframeAnyValue {
  return readKeyframeAnyValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readCircle(b: ByteBuffer): T.Circle {
  const r: T.Circle = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.center = readVector(b); break
      case 2:
        r.radius = b.readFloat(); break
      default:
        invalidMessage(b, 'Circle')
    }
  }
}
function writeCircle(b: ByteBuffer, m: T.Circle) {
  if (m.center != null) { b.writeByte(1); writeVector(b, m.center) }
  if (m.radius != null) { b.writeByte(2); b.writeFloat(m.radius) }
  b.writeByte(0)
}
export function encodeCircle(value: T.Circle): Uint8Array
export function encodeCircle(value: T.Circle, buffer: ByteBuffer): void
export function encodeCircle(value: T.Circle, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeCircle(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeCircle(source: Uint8Array | ByteBuffer): T.Circle {
  return readCircle(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readLine(b: ByteBuffer): T.Line {
  const r: T.Line = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.a = readVector(b); break
      case 2:
        r.b = readVector(b); break
      default:
        invalidMessage(b, 'Line')
    }
  }
}
function writeLine(b: ByteBuffer, m: T.Line) {
  if (m.a != null) { b.writeByte(1); writeVector(b, m.a) }
  if (m.b != null) { b.writeByte(2); writeVector(b, m.b) }
  b.writeByte(0)
}
export function encodeLine(value: T.Line): Uint8Array
export function encodeLine(value: T.Line, buffer: ByteBuffer): void
export function encodeLine(value: T.Line, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeLine(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeLine(source: Uint8Array | ByteBuffer): T.Line {
  return readLine(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readCirclePoint(b: ByteBuffer): T.CirclePoint {
  const r: T.CirclePoint = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.center = readVector(b); break
      case 2:
        r.radius = b.readFloat(); break
      case 3:
        r.angle = b.readFloat(); break
      default:
        invalidMessage(b, 'CirclePoint')
    }
  }
}
function writeCirclePoint(b: ByteBuffer, m: T.CirclePoint) {
  if (m.center != null) { b.writeByte(1); writeVector(b, m.center) }
  if (m.radius != null) { b.writeByte(2); b.writeFloat(m.radius) }
  if (m.angle != null) { b.writeByte(3); b.writeFloat(m.angle) }
  b.writeByte(0)
}
export function encodeCirclePoint(value: T.CirclePoint): Uint8Array
export function encodeCirclePoint(value: T.CirclePoint, buffer: ByteBuffer): void
export function encodeCirclePoint(value: T.CirclePoint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeCirclePoint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeCirclePoint(source: Uint8Array | ByteBuffer): T.CirclePoint {
  return readCirclePoint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readRotation3D(b: ByteBuffer): T.Rotation3D {
  const r: T.Rotation3D = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.x = b.readFloat(); break
      case 2:
        r.y = b.readFloat(); break
      case 3:
        r.z = b.readFloat(); break
      case 4:
        r.translateZ = b.readFloat(); break
      default:
        invalidMessage(b, 'Rotation3D')
    }
  }
}
function writeRotation3D(b: ByteBuffer, m: T.Rotation3D) {
  if (m.x != null) { b.writeByte(1); b.writeFloat(m.x) }
  if (m.y != null) { b.writeByte(2); b.writeFloat(m.y) }
  if (m.z != null) { b.writeByte(3); b.writeFloat(m.z) }
  if (m.translateZ != null) { b.writeByte(4); b.writeFloat(m.translateZ) }
  b.writeByte(0)
}
export function encodeRotation3D(value: T.Rotation3D): Uint8Array
export function encodeRotation3D(value: T.Rotation3D, buffer: ByteBuffer): void
export function encodeRotation3D(value: T.Rotation3D, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeRotation3D(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeRotation3D(source: Uint8Array | ByteBuffer): T.Rotation3D {
  return readRotation3D(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readColorPoint(b: ByteBuffer): T.ColorPoint {
  b.enter()
  const r: T.ColorPoint = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.point = readVector(b); break
      case 2:
        r.color = readVariableData(b); break
      default:
        invalidMessage(b, 'ColorPoint')
    }
  }
}
function writeColorPoint(b: ByteBuffer, m: T.ColorPoint) {
  b.enter()
  if (m.point != null) { b.writeByte(1); writeVector(b, m.point) }
  if (m.color != null) { b.writeByte(2); writeVariableData(b, m.color) }
  b.writeByte(0)
  b.leave()
}
export function encodeColorPoint(value: T.ColorPoint): Uint8Array
export function encodeColorPoint(value: T.ColorPoint, buffer: ByteBuffer): void
export function encodeColorPoint(value: T.ColorPoint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeColorPoint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeColorPoint(source: Uint8Array | ByteBuffer): T.ColorPoint {
  return readColorPoint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readGradientParameterValue(b: ByteBuffer): T.GradientParameterValue {
  const r: T.GradientParameterValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(5); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readColorStop(b); r.stops = list; break }
      case 2:
        r.transform = readMatrix(b); break
      case 3:
        r.opacity = b.readFloat(); break
      default:
        invalidMessage(b, 'GradientParameterValue')
    }
  }
}
function writeGradientParameterValue(b: ByteBuffer, m: T.GradientParameterValue) {
  if (m.stops != null) { b.writeByte(1); { const list = m.stops; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeColorStop(b, list[i]) } }
  if (m.transform != null) { b.writeByte(2); writeMatrix(b, m.transform) }
  if (m.opacity != null) { b.writeByte(3); b.writeFloat(m.opacity) }
  b.writeByte(0)
}
export function encodeGradientParameterValue(value: T.GradientParameterValue): Uint8Array
export function encodeGradientParameterValue(value: T.GradientParameterValue, buffer: ByteBuffer): void
export function encodeGradientParameterValue(value: T.GradientParameterValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeGradientParameterValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeGradientParameterValue(source: Uint8Array | ByteBuffer): T.GradientParameterValue {
  return readGradientParameterValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeTrackParameterValue(b: ByteBuffer): T.KeyframeTrackParameterValue {
  const r: T.KeyframeTrackParameterValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readKeyframeTrackParameter(b); r.parameters = list; break }
      default:
        invalidMessage(b, 'KeyframeTrackParameterValue')
    }
  }
}
function writeKeyframeTrackParameterValue(b: ByteBuffer, m: T.KeyframeTrackParameterValue) {
  if (m.parameters != null) { b.writeByte(1); { const list = m.parameters; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeKeyframeTrackParameter(b, list[i]) } }
  b.writeByte(0)
}
export function encodeKeyframeTrackParameterValue(value: T.KeyframeTrackParameterValue): Uint8Array
export function encodeKeyframeTrackParameterValue(value: T.KeyframeTrackParameterValue, buffer: ByteBuffer): void
export function encodeKeyframeTrackParameterValue(value: T.KeyframeTrackParameterValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeTrackParameterValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeTrackParameterValue(source: Uint8Array | ByteBuffer): T.KeyframeTrackParameterValue {
  return readKeyframeTrackParameterValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeTrackParameter(b: ByteBuffer): T.KeyframeTrackParameter {
  const r: T.KeyframeTrackParameter = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.value = readKeyframeTrackAnyParameter(b); break
      case 2:
        { const v = KeyframeTrackParameterType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      default:
        invalidMessage(b, 'KeyframeTrackParameter')
    }
  }
}
function writeKeyframeTrackParameter(b: ByteBuffer, m: T.KeyframeTrackParameter) {
  if (m.value != null) { b.writeByte(1); writeKeyframeTrackAnyParameter(b, m.value) }
  if (m.type != null) { b.writeByte(2); writeKeyframeTrackParameterType(b, m.type) }
  b.writeByte(0)
}
export function encodeKeyframeTrackParameter(value: T.KeyframeTrackParameter): Uint8Array
export function encodeKeyframeTrackParameter(value: T.KeyframeTrackParameter, buffer: ByteBuffer): void
export function encodeKeyframeTrackParameter(value: T.KeyframeTrackParameter, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeTrackParameter(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeTrackParameter(source: Uint8Array | ByteBuffer): T.KeyframeTrackParameter {
  return readKeyframeTrackParameter(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readKeyframeTrackAnyParameter(b: ByteBuffer): T.KeyframeTrackAnyParameter {
  const r: T.KeyframeTrackAnyParameter = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.manual = readManualKeyframeTrackParameter(b); break
      case 2:
        r.animationPreset = readAnimationPresetKeyframeTrackParameter(b); break
      case 3:
        r.animationStyleBindingId = readGUID(b); break
      default:
        invalidMessage(b, 'KeyframeTrackAnyParameter')
    }
  }
}
function writeKeyframeTrackAnyParameter(b: ByteBuffer, m: T.KeyframeTrackAnyParameter) {
  if (m.manual != null) { b.writeByte(1); writeManualKeyframeTrackParameter(b, m.manual) }
  if (m.animationPreset != null) { b.writeByte(2); writeAnimationPresetKeyframeTrackParameter(b, m.animationPreset) }
  if (m.animationStyleBindingId != null) { b.writeByte(3); writeGUID(b, m.animationStyleBindingId) }
  b.writeByte(0)
}
export function encodeKeyframeTrackAnyParameter(value: T.KeyframeTrackAnyParameter): Uint8Array
export function encodeKeyframeTrackAnyParameter(value: T.KeyframeTrackAnyParameter, buffer: ByteBuffer): void
export function encodeKeyframeTrackAnyParameter(value: T.KeyframeTrackAnyParameter, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeKeyframeTrackAnyParameter(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeKeyframeTrackAnyParameter(source: Uint8Array | ByteBuffer): T.KeyframeTrackAnyParameter {
  return readKeyframeTrackAnyParameter(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readManualKeyframeTrackParameter(b: ByteBuffer): T.ManualKeyframeTrackParameter {
  const r: T.ManualKeyframeTrackParameter = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.keyframeTrackId = readKeyframeTrackId(b); break
      case 2:
        r.timelineDefId = readGUID(b); break
      default:
        invalidMessage(b, 'ManualKeyframeTrackParameter')
    }
  }
}
function writeManualKeyframeTrackParameter(b: ByteBuffer, m: T.ManualKeyframeTrackParameter) {
  if (m.keyframeTrackId != null) { b.writeByte(1); writeKeyframeTrackId(b, m.keyframeTrackId) }
  if (m.timelineDefId != null) { b.writeByte(2); writeGUID(b, m.timelineDefId) }
  b.writeByte(0)
}
export function encodeManualKeyframeTrackParameter(value: T.ManualKeyframeTrackParameter): Uint8Array
export function encodeManualKeyframeTrackParameter(value: T.ManualKeyframeTrackParameter, buffer: ByteBuffer): void
export function encodeManualKeyframeTrackParameter(value: T.ManualKeyframeTrackParameter, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeManualKeyframeTrackParameter(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeManualKeyframeTrackParameter(source: Uint8Array | ByteBuffer): T.ManualKeyframeTrackParameter {
  return readManualKeyframeTrackParameter(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnimationPresetKeyframeTrackParameter(b: ByteBuffer): T.AnimationPresetKeyframeTrackParameter {
  const r: T.AnimationPresetKeyframeTrackParameter = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.animationPresetId = readAnimationPresetId(b); break
      case 2:
        r.keyframeTrackId = readKeyframeTrackId(b); break
      case 3:
        r.timelineDefId = readGUID(b); break
      default:
        invalidMessage(b, 'AnimationPresetKeyframeTrackParameter')
    }
  }
}
function writeAnimationPresetKeyframeTrackParameter(b: ByteBuffer, m: T.AnimationPresetKeyframeTrackParameter) {
  if (m.animationPresetId != null) { b.writeByte(1); writeAnimationPresetId(b, m.animationPresetId) }
  if (m.keyframeTrackId != null) { b.writeByte(2); writeKeyframeTrackId(b, m.keyframeTrackId) }
  if (m.timelineDefId != null) { b.writeByte(3); writeGUID(b, m.timelineDefId) }
  b.writeByte(0)
}
export function encodeAnimationPresetKeyframeTrackParameter(value: T.AnimationPresetKeyframeTrackParameter): Uint8Array
export function encodeAnimationPresetKeyframeTrackParameter(value: T.AnimationPresetKeyframeTrackParameter, buffer: ByteBuffer): void
export function encodeAnimationPresetKeyframeTrackParameter(value: T.AnimationPresetKeyframeTrackParameter, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnimationPresetKeyframeTrackParameter(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnimationPresetKeyframeTrackParameter(source: Uint8Array | ByteBuffer): T.AnimationPresetKeyframeTrackParameter {
  return readAnimationPresetKeyframeTrackParameter(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineData(b: ByteBuffer): T.TimelineData {
  b.enter()
  const r: T.TimelineData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.durationUs = b.readUint64(); break
      case 2:
        r.defaultTimeline = b.readBool(); break
      case 3:
        r.parentTimelineDefId = readGUID(b); break
      case 4:
        { const v = PlaybackStyle_names[b.readUint()]; if (v !== undefined) r.playbackStyle = v; break }
      case 5:
        r.autoplay = b.readBool(); break
      case 6:
        r.keyframeSnappingFps = readFrameRate(b); break
      case 7:
        r.quantizePlayback = b.readBool(); break
      case 8:
        r.durationUsVar = readVariableData(b); break
      default:
        invalidMessage(b, 'TimelineData')
    }
  }
}
function writeTimelineData(b: ByteBuffer, m: T.TimelineData) {
  b.enter()
  if (m.durationUs != null) { b.writeByte(1); b.writeUint64(m.durationUs) }
  if (m.defaultTimeline != null) { b.writeByte(2); b.writeBool(m.defaultTimeline) }
  if (m.parentTimelineDefId != null) { b.writeByte(3); writeGUID(b, m.parentTimelineDefId) }
  if (m.playbackStyle != null) { b.writeByte(4); writePlaybackStyle(b, m.playbackStyle) }
  if (m.autoplay != null) { b.writeByte(5); b.writeBool(m.autoplay) }
  if (m.keyframeSnappingFps != null) { b.writeByte(6); writeFrameRate(b, m.keyframeSnappingFps) }
  if (m.quantizePlayback != null) { b.writeByte(7); b.writeBool(m.quantizePlayback) }
  if (m.durationUsVar != null) { b.writeByte(8); writeVariableData(b, m.durationUsVar) }
  b.writeByte(0)
  b.leave()
}
export function encodeTimelineData(value: T.TimelineData): Uint8Array
export function encodeTimelineData(value: T.TimelineData, buffer: ByteBuffer): void
export function encodeTimelineData(value: T.TimelineData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineData(source: Uint8Array | ByteBuffer): T.TimelineData {
  return readTimelineData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineDefinitionsMap(b: ByteBuffer): T.TimelineDefinitionsMap {
  b.enter()
  const r: T.TimelineDefinitionsMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readTimelineDefinitionsMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'TimelineDefinitionsMap')
    }
  }
}
function writeTimelineDefinitionsMap(b: ByteBuffer, m: T.TimelineDefinitionsMap) {
  b.enter()
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeTimelineDefinitionsMapEntry(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeTimelineDefinitionsMap(value: T.TimelineDefinitionsMap): Uint8Array
export function encodeTimelineDefinitionsMap(value: T.TimelineDefinitionsMap, buffer: ByteBuffer): void
export function encodeTimelineDefinitionsMap(value: T.TimelineDefinitionsMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineDefinitionsMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineDefinitionsMap(source: Uint8Array | ByteBuffer): T.TimelineDefinitionsMap {
  return readTimelineDefinitionsMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineDefinitionsMapEntry(b: ByteBuffer): T.TimelineDefinitionsMapEntry {
  b.enter()
  const r: T.TimelineDefinitionsMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.data = readTimelineData(b); break
      default:
        invalidMessage(b, 'TimelineDefinitionsMapEntry')
    }
  }
}
function writeTimelineDefinitionsMapEntry(b: ByteBuffer, m: T.TimelineDefinitionsMapEntry) {
  b.enter()
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.data != null) { b.writeByte(2); writeTimelineData(b, m.data) }
  b.writeByte(0)
  b.leave()
}
export function encodeTimelineDefinitionsMapEntry(value: T.TimelineDefinitionsMapEntry): Uint8Array
export function encodeTimelineDefinitionsMapEntry(value: T.TimelineDefinitionsMapEntry, buffer: ByteBuffer): void
export function encodeTimelineDefinitionsMapEntry(value: T.TimelineDefinitionsMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineDefinitionsMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineDefinitionsMapEntry(source: Uint8Array | ByteBuffer): T.TimelineDefinitionsMapEntry {
  return readTimelineDefinitionsMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineAssignmentsMap(b: ByteBuffer): T.TimelineAssignmentsMap {
  const r: T.TimelineAssignmentsMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readTimelineAssignmentsMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'TimelineAssignmentsMap')
    }
  }
}
function writeTimelineAssignmentsMap(b: ByteBuffer, m: T.TimelineAssignmentsMap) {
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeTimelineAssignmentsMapEntry(b, list[i]) } }
  b.writeByte(0)
}
export function encodeTimelineAssignmentsMap(value: T.TimelineAssignmentsMap): Uint8Array
export function encodeTimelineAssignmentsMap(value: T.TimelineAssignmentsMap, buffer: ByteBuffer): void
export function encodeTimelineAssignmentsMap(value: T.TimelineAssignmentsMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineAssignmentsMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineAssignmentsMap(source: Uint8Array | ByteBuffer): T.TimelineAssignmentsMap {
  return readTimelineAssignmentsMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineAssignmentsMapEntry(b: ByteBuffer): T.TimelineAssignmentsMapEntry {
  const r: T.TimelineAssignmentsMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.key = readTimelineAssignmentKey(b); break
      case 2:
        r.value = readTimelineBindingData(b); break
      default:
        invalidMessage(b, 'TimelineAssignmentsMapEntry')
    }
  }
}
function writeTimelineAssignmentsMapEntry(b: ByteBuffer, m: T.TimelineAssignmentsMapEntry) {
  if (m.key != null) { b.writeByte(1); writeTimelineAssignmentKey(b, m.key) }
  if (m.value != null) { b.writeByte(2); writeTimelineBindingData(b, m.value) }
  b.writeByte(0)
}
export function encodeTimelineAssignmentsMapEntry(value: T.TimelineAssignmentsMapEntry): Uint8Array
export function encodeTimelineAssignmentsMapEntry(value: T.TimelineAssignmentsMapEntry, buffer: ByteBuffer): void
export function encodeTimelineAssignmentsMapEntry(value: T.TimelineAssignmentsMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineAssignmentsMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineAssignmentsMapEntry(source: Uint8Array | ByteBuffer): T.TimelineAssignmentsMapEntry {
  return readTimelineAssignmentsMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineAssignmentKey(b: ByteBuffer): T.TimelineAssignmentKey {
  const r: T.TimelineAssignmentKey = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.assignedTimelineId = readGUID(b); break
      case 2:
        r.containingTimelineId = readGUID(b); break
      default:
        invalidMessage(b, 'TimelineAssignmentKey')
    }
  }
}
function writeTimelineAssignmentKey(b: ByteBuffer, m: T.TimelineAssignmentKey) {
  if (m.assignedTimelineId != null) { b.writeByte(1); writeGUID(b, m.assignedTimelineId) }
  if (m.containingTimelineId != null) { b.writeByte(2); writeGUID(b, m.containingTimelineId) }
  b.writeByte(0)
}
export function encodeTimelineAssignmentKey(value: T.TimelineAssignmentKey): Uint8Array
export function encodeTimelineAssignmentKey(value: T.TimelineAssignmentKey, buffer: ByteBuffer): void
export function encodeTimelineAssignmentKey(value: T.TimelineAssignmentKey, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineAssignmentKey(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineAssignmentKey(source: Uint8Array | ByteBuffer): T.TimelineAssignmentKey {
  return readTimelineAssignmentKey(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTimelineBindingData(b: ByteBuffer): T.TimelineBindingData {
  const r: T.TimelineBindingData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.offsetUs = b.readInt64(); break
      case 2:
        r.disabled = b.readBool(); break
      case 3:
        r.autoplay = b.readBool(); break
      default:
        invalidMessage(b, 'TimelineBindingData')
    }
  }
}
function writeTimelineBindingData(b: ByteBuffer, m: T.TimelineBindingData) {
  if (m.offsetUs != null) { b.writeByte(1); b.writeInt64(m.offsetUs) }
  if (m.disabled != null) { b.writeByte(2); b.writeBool(m.disabled) }
  if (m.autoplay != null) { b.writeByte(3); b.writeBool(m.autoplay) }
  b.writeByte(0)
}
export function encodeTimelineBindingData(value: T.TimelineBindingData): Uint8Array
export function encodeTimelineBindingData(value: T.TimelineBindingData, buffer: ByteBuffer): void
export function encodeTimelineBindingData(value: T.TimelineBindingData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTimelineBindingData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTimelineBindingData(source: Uint8Array | ByteBuffer): T.TimelineBindingData {
  return readTimelineBindingData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnimationPresets(b: ByteBuffer): T.AnimationPresets {
  const r: T.AnimationPresets = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAnimationPresetData(b); r.presets = list; break }
      default:
        invalidMessage(b, 'AnimationPresets')
    }
  }
}
function writeAnimationPresets(b: ByteBuffer, m: T.AnimationPresets) {
  if (m.presets != null) { b.writeByte(1); { const list = m.presets; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAnimationPresetData(b, list[i]) } }
  b.writeByte(0)
}
export function encodeAnimationPresets(value: T.AnimationPresets): Uint8Array
export function encodeAnimationPresets(value: T.AnimationPresets, buffer: ByteBuffer): void
export function encodeAnimationPresets(value: T.AnimationPresets, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnimationPresets(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnimationPresets(source: Uint8Array | ByteBuffer): T.AnimationPresets {
  return readAnimationPresets(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnimationPresetData(b: ByteBuffer): T.AnimationPresetData {
  const r: T.AnimationPresetData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.animationPresetId = readAnimationPresetId(b); break
      case 2:
        r.timelineDefId = readGUID(b); break
      case 3:
        r.sortPosition = b.readString(); break
      default:
        invalidMessage(b, 'AnimationPresetData')
    }
  }
}
function writeAnimationPresetData(b: ByteBuffer, m: T.AnimationPresetData) {
  if (m.animationPresetId != null) { b.writeByte(1); writeAnimationPresetId(b, m.animationPresetId) }
  if (m.timelineDefId != null) { b.writeByte(2); writeGUID(b, m.timelineDefId) }
  if (m.sortPosition != null) { b.writeByte(3); b.writeString(m.sortPosition) }
  b.writeByte(0)
}
export function encodeAnimationPresetData(value: T.AnimationPresetData): Uint8Array
export function encodeAnimationPresetData(value: T.AnimationPresetData, buffer: ByteBuffer): void
export function encodeAnimationPresetData(value: T.AnimationPresetData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnimationPresetData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnimationPresetData(source: Uint8Array | ByteBuffer): T.AnimationPresetData {
  return readAnimationPresetData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readStyleAnimation(b: ByteBuffer): T.StyleAnimation {
  const r: T.StyleAnimation = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.animationPresetId = readAnimationPresetId(b); break
      default:
        invalidMessage(b, 'StyleAnimation')
    }
  }
}
function writeStyleAnimation(b: ByteBuffer, m: T.StyleAnimation) {
  if (m.animationPresetId != null) { b.writeByte(1); writeAnimationPresetId(b, m.animationPresetId) }
  b.writeByte(0)
}
export function encodeStyleAnimation(value: T.StyleAnimation): Uint8Array
export function encodeStyleAnimation(value: T.StyleAnimation, buffer: ByteBuffer): void
export function encodeStyleAnimation(value: T.StyleAnimation, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeStyleAnimation(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeStyleAnimation(source: Uint8Array | ByteBuffer): T.StyleAnimation {
  return readStyleAnimation(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readStyleIdForAnimation(b: ByteBuffer): T.StyleIdForAnimation {
  b.enter()
  const r: T.StyleIdForAnimation = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.timelineDefId = readGUID(b); break
      case 3:
        r.animationStyleId = readStyleId(b); break
      case 4:
        r.timelineOffset = b.readInt64(); break
      case 5:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readGeneratedAnimationPreset(b); r.generatedAnimationPresets = list; break }
      case 6:
        r.sortPosition = b.readString(); break
      case 7:
        r.timelineOffsetVar = readVariableData(b); break
      default:
        invalidMessage(b, 'StyleIdForAnimation')
    }
  }
}
function writeStyleIdForAnimation(b: ByteBuffer, m: T.StyleIdForAnimation) {
  b.enter()
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.timelineDefId != null) { b.writeByte(2); writeGUID(b, m.timelineDefId) }
  if (m.animationStyleId != null) { b.writeByte(3); writeStyleId(b, m.animationStyleId) }
  if (m.timelineOffset != null) { b.writeByte(4); b.writeInt64(m.timelineOffset) }
  if (m.generatedAnimationPresets != null) { b.writeByte(5); { const list = m.generatedAnimationPresets; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeGeneratedAnimationPreset(b, list[i]) } }
  if (m.sortPosition != null) { b.writeByte(6); b.writeString(m.sortPosition) }
  if (m.timelineOffsetVar != null) { b.writeByte(7); writeVariableData(b, m.timelineOffsetVar) }
  b.writeByte(0)
  b.leave()
}
export function encodeStyleIdForAnimation(value: T.StyleIdForAnimation): Uint8Array
export function encodeStyleIdForAnimation(value: T.StyleIdForAnimation, buffer: ByteBuffer): void
export function encodeStyleIdForAnimation(value: T.StyleIdForAnimation, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeStyleIdForAnimation(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeStyleIdForAnimation(source: Uint8Array | ByteBuffer): T.StyleIdForAnimation {
  return readStyleIdForAnimation(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTextElementDelayBehaviour(b: ByteBuffer): T.TextElementDelayBehaviour {
  const r: T.TextElementDelayBehaviour = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.enabled = b.readBool(); break
      case 2:
        { const v = TextElementGrouping_names[b.readUint()]; if (v !== undefined) r.grouping = v; break }
      case 3:
        r.delayMs = b.readFloat(); break
      case 4:
        { const v = TextElementDelayOrder_names[b.readUint()]; if (v !== undefined) r.order = v; break }
      case 5:
        r.clipContent = b.readBool(); break
      case 6:
        { const v = TextElementTransformOriginMode_names[b.readUint()]; if (v !== undefined) r.transformOriginMode = v; break }
      case 7:
        r.transformOrigin = readVector(b); break
      default:
        invalidMessage(b, 'TextElementDelayBehaviour')
    }
  }
}
function writeTextElementDelayBehaviour(b: ByteBuffer, m: T.TextElementDelayBehaviour) {
  if (m.enabled != null) { b.writeByte(1); b.writeBool(m.enabled) }
  if (m.grouping != null) { b.writeByte(2); writeTextElementGrouping(b, m.grouping) }
  if (m.delayMs != null) { b.writeByte(3); b.writeFloat(m.delayMs) }
  if (m.order != null) { b.writeByte(4); writeTextElementDelayOrder(b, m.order) }
  if (m.clipContent != null) { b.writeByte(5); b.writeBool(m.clipContent) }
  if (m.transformOriginMode != null) { b.writeByte(6); writeTextElementTransformOriginMode(b, m.transformOriginMode) }
  if (m.transformOrigin != null) { b.writeByte(7); writeVector(b, m.transformOrigin) }
  b.writeByte(0)
}
export function encodeTextElementDelayBehaviour(value: T.TextElementDelayBehaviour): Uint8Array
export function encodeTextElementDelayBehaviour(value: T.TextElementDelayBehaviour, buffer: ByteBuffer): void
export function encodeTextElementDelayBehaviour(value: T.TextElementDelayBehaviour, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTextElementDelayBehaviour(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTextElementDelayBehaviour(source: Uint8Array | ByteBuffer): T.TextElementDelayBehaviour {
  return readTextElementDelayBehaviour(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAudioFill(b: ByteBuffer): T.AudioFill {
  b.enter()
  const r: T.AudioFill = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.mediaHash = b.readString(); break
      case 3:
        r.timelineOffsetUs = b.readInt64(); break
      case 4:
        r.startTimeUs = b.readInt64(); break
      case 5:
        r.durationUs = b.readInt64(); break
      case 6:
        r.volume = b.readFloat(); break
      case 7:
        r.mute = b.readBool(); break
      case 8:
        r.displayName = b.readString(); break
      case 9:
        r.loopEnabled = b.readBool(); break
      case 10:
        r.playbackDurationUs = b.readInt64(); break
      case 11:
        r.trackId = readGUID(b); break
      case 12:
        r.loopPhaseOffsetUs = b.readInt64(); break
      case 13:
        r.sourceDurationUs = b.readInt64(); break
      case 14:
        r.bpm = b.readFloat(); break
      case 15:
        r.beatOffsetUs = b.readInt64(); break
      case 16:
        r.timeSignatureNumerator = b.readUint(); break
      case 17:
        r.timeSignatureDenominator = b.readUint(); break
      case 18:
        r.beatConfidence = b.readFloat(); break
      case 19:
        r.volumeVar = readVariableData(b); break
      case 20:
        r.timelineOffsetVar = readVariableData(b); break
      default:
        invalidMessage(b, 'AudioFill')
    }
  }
}
const AudioFill_places = new FieldPlaces(['id', 'mediaHash', 'timelineOffsetUs', 'startTimeUs', 'durationUs', 'volume', 'mute', 'displayName',
  'loopEnabled', 'playbackDurationUs', 'trackId', 'loopPhaseOffsetUs', 'sourceDurationUs', 'bpm', 'beatOffsetUs',
  'timeSignatureNumerator', 'timeSignatureDenominator', 'beatConfidence', 'volumeVar', 'timelineOffsetVar'])
function writeAudioFillField(b: ByteBuffer, place: number, v: any) {
  switch (place) {
    case 0: b.writeByte(1); writeGUID(b, v); break
    case 1: b.writeByte(2); b.writeString(v); break
    case 2: b.writeByte(3); b.writeInt64(v); break
    case 3: b.writeByte(4); b.writeInt64(v); break
    case 4: b.writeByte(5); b.writeInt64(v); break
    case 5: b.writeByte(6); b.writeFloat(v); break
    case 6: b.writeByte(7); b.writeBool(v); break
    case 7: b.writeByte(8); b.writeString(v); break
    case 8: b.writeByte(9); b.writeBool(v); break
    case 9: b.writeByte(10); b.writeInt64(v); break
    case 10: b.writeByte(11); writeGUID(b, v); break
    case 11: b.writeByte(12); b.writeInt64(v); break
    case 12: b.writeByte(13); b.writeInt64(v); break
    case 13: b.writeByte(14); b.writeFloat(v); break
    case 14: b.writeByte(15); b.writeInt64(v); break
    case 15: b.writeByte(16); b.writeUint(v); break
    case 16: b.writeByte(17); b.writeUint(v); break
    case 17: b.writeByte(18); b.writeFloat(v); break
    case 18: b.writeByte(19); writeVariableData(b, v); break
    case 19: b.writeByte(20); writeVariableData(b, v); break
  }
}
function writeAudioFill(b: ByteBuffer, m: T.AudioFill) {
  b.enter()
  const start = b.position
  let last = -1
  for (const name in m) {
    const v = m[name as keyof T.AudioFill]
    if (v == null) continue
    const place = AudioFill_places.of(name, last)
    if (place < 0) continue
    if (place < last) {
      b.position = start
      writeSorted(b, m, AudioFill_places, writeAudioFillField)
      break
    }
    last = place
    writeAudioFillField(b, place, v)
  }
  b.writeByte(0)
  b.leave()
}
export function encodeAudioFill(value: T.AudioFill): Uint8Array
export function encodeAudioFill(value: T.AudioFill, buffer: ByteBuffer): void
export function encodeAudioFill(value: T.AudioFill, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAudioFill(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAudioFill(source: Uint8Array | ByteBuffer): T.AudioFill {
  return readAudioFill(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAudioBeatAnalysis(b: ByteBuffer): T.AudioBeatAnalysis {
  const r: T.AudioBeatAnalysis = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.mediaHash = b.readString(); break
      case 2:
        r.bpm = b.readFloat(); break
      case 3:
        r.beatOffsetUs = b.readInt64(); break
      case 4:
        r.beatConfidence = b.readFloat(); break
      case 5:
        r.timeSignatureNumerator = b.readUint(); break
      case 6:
        r.timeSignatureDenominator = b.readUint(); break
      default:
        invalidMessage(b, 'AudioBeatAnalysis')
    }
  }
}
function writeAudioBeatAnalysis(b: ByteBuffer, m: T.AudioBeatAnalysis) {
  if (m.mediaHash != null) { b.writeByte(1); b.writeString(m.mediaHash) }
  if (m.bpm != null) { b.writeByte(2); b.writeFloat(m.bpm) }
  if (m.beatOffsetUs != null) { b.writeByte(3); b.writeInt64(m.beatOffsetUs) }
  if (m.beatConfidence != null) { b.writeByte(4); b.writeFloat(m.beatConfidence) }
  if (m.timeSignatureNumerator != null) { b.writeByte(5); b.writeUint(m.timeSignatureNumerator) }
  if (m.timeSignatureDenominator != null) { b.writeByte(6); b.writeUint(m.timeSignatureDenominator) }
  b.writeByte(0)
}
export function encodeAudioBeatAnalysis(value: T.AudioBeatAnalysis): Uint8Array
export function encodeAudioBeatAnalysis(value: T.AudioBeatAnalysis, buffer: ByteBuffer): void
export function encodeAudioBeatAnalysis(value: T.AudioBeatAnalysis, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAudioBeatAnalysis(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAudioBeatAnalysis(source: Uint8Array | ByteBuffer): T.AudioBeatAnalysis {
  return readAudioBeatAnalysis(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAudioTrack(b: ByteBuffer): T.AudioTrack {
  const r: T.AudioTrack = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.name = b.readString(); break
      case 3:
        r.gain = b.readFloat(); break
      case 4:
        r.mute = b.readBool(); break
      default:
        invalidMessage(b, 'AudioTrack')
    }
  }
}
function writeAudioTrack(b: ByteBuffer, m: T.AudioTrack) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.name != null) { b.writeByte(2); b.writeString(m.name) }
  if (m.gain != null) { b.writeByte(3); b.writeFloat(m.gain) }
  if (m.mute != null) { b.writeByte(4); b.writeBool(m.mute) }
  b.writeByte(0)
}
export function encodeAudioTrack(value: T.AudioTrack): Uint8Array
export function encodeAudioTrack(value: T.AudioTrack, buffer: ByteBuffer): void
export function encodeAudioTrack(value: T.AudioTrack, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAudioTrack(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAudioTrack(source: Uint8Array | ByteBuffer): T.AudioTrack {
  return readAudioTrack(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readNodeContentsKeyframeBindingLocation(b: ByteBuffer): T.NodeContentsKeyframeBindingLocation {
  const r: T.NodeContentsKeyframeBindingLocation = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = TransitionOverrideBindingTopLevelField_names[b.readUint()]; if (v !== undefined) r.topLevelField = v; break }
      case 2:
        { const v = VariableField_names[b.readUint()]; if (v !== undefined) r.parameterFieldValue = v; break }
      case 3:
        r.index = b.readInt(); break
      case 4:
        { const v = KeyframeBindingEffectParametrizedField_names[b.readUint()]; if (v !== undefined) r.effectParametrizedFieldValue = v; break }
      case 5:
        { const v = AudioParametrizedField_names[b.readUint()]; if (v !== undefined) r.audioParametrizedField = v; break }
      default:
        invalidMessage(b, 'NodeContentsKeyframeBindingLocation')
    }
  }
}
function writeNodeContentsKeyframeBindingLocation(b: ByteBuffer, m: T.NodeContentsKeyframeBindingLocation) {
  if (m.topLevelField != null) { b.writeByte(1); writeTransitionOverrideBindingTopLevelField(b, m.topLevelField) }
  if (m.parameterFieldValue != null) { b.writeByte(2); writeVariableField(b, m.parameterFieldValue) }
  if (m.index != null) { b.writeByte(3); b.writeInt(m.index) }
  if (m.effectParametrizedFieldValue != null) { b.writeByte(4); writeKeyframeBindingEffectParametrizedField(b, m.effectParametrizedFieldValue) }
  if (m.audioParametrizedField != null) { b.writeByte(5); writeAudioParametrizedField(b, m.audioParametrizedField) }
  b.writeByte(0)
}
export function encodeNodeContentsKeyframeBindingLocation(value: T.NodeContentsKeyframeBindingLocation): Uint8Array
export function encodeNodeContentsKeyframeBindingLocation(value: T.NodeContentsKeyframeBindingLocation, buffer: ByteBuffer): void
export function encodeNodeContentsKeyframeBindingLocation(value: T.NodeContentsKeyframeBindingLocation, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeNodeContentsKeyframeBindingLocation(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeNodeContentsKeyframeBindingLocation(source: Uint8Array | ByteBuffer): T.NodeContentsKeyframeBindingLocation {
  return readNodeContentsKeyframeBindingLocation(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readComponentPropDef(b: ByteBuffer): T.ComponentPropDef {
  b.enter()
  const r: T.ComponentPropDef = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.name = b.readString(); break
      case 3:
        r.initialValue = readComponentPropValue(b); break
      case 4:
        r.sortPosition = b.readString(); break
      case 6:
        { const v = ComponentPropType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 8:
        r.preferredValues = readComponentPropPreferredValues(b); break
      case 9:
        r.varValue = readVariableData(b); break
      case 11:
        r.description = b.readString(); break
      case 12:
        r.slotPropConfig = readSlotPropConfig(b); break
      case 5:
        r.parentPropDefId = readGUID(b); break
      default:
        if (id > 12) invalidMessage(b, 'ComponentPropDef')
        b.readByte() // retired
    }
  }
}
function writeComponentPropDef(b: ByteBuffer, m: T.ComponentPropDef) {
  b.enter()
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.name != null) { b.writeByte(2); b.writeString(m.name) }
  if (m.initialValue != null) { b.writeByte(3); writeComponentPropValue(b, m.initialValue) }
  if (m.sortPosition != null) { b.writeByte(4); b.writeString(m.sortPosition) }
  if (m.type != null) { b.writeByte(6); writeComponentPropType(b, m.type) }
  if (m.preferredValues != null) { b.writeByte(8); writeComponentPropPreferredValues(b, m.preferredValues) }
  if (m.varValue != null) { b.writeByte(9); writeVariableData(b, m.varValue) }
  if (m.description != null) { b.writeByte(11); b.writeString(m.description) }
  if (m.slotPropConfig != null) { b.writeByte(12); writeSlotPropConfig(b, m.slotPropConfig) }
  if (m.parentPropDefId != null) { b.writeByte(5); writeGUID(b, m.parentPropDefId) }
  b.writeByte(0)
  b.leave()
}
export function encodeComponentPropDef(value: T.ComponentPropDef): Uint8Array
export function encodeComponentPropDef(value: T.ComponentPropDef, buffer: ByteBuffer): void
export function encodeComponentPropDef(value: T.ComponentPropDef, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeComponentPropDef(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeComponentPropDef(source: Uint8Array | ByteBuffer): T.ComponentPropDef {
  return readComponentPropDef(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readComponentPropValue(b: ByteBuffer): T.ComponentPropValue {
  b.enter()
  const r: T.ComponentPropValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.boolValue = b.readBool(); break
      case 2:
        r.textValue = readTextData(b); break
      case 3:
        r.guidValue = readGUID(b); break
      case 4:
        r.floatValue = b.readFloat(); break
      case 5:
        r.easingData = readEasingData(b); break
      default:
        invalidMessage(b, 'ComponentPropValue')
    }
  }
}
function writeComponentPropValue(b: ByteBuffer, m: T.ComponentPropValue) {
  b.enter()
  if (m.boolValue != null) { b.writeByte(1); b.writeBool(m.boolValue) }
  if (m.textValue != null) { b.writeByte(2); writeTextData(b, m.textValue) }
  if (m.guidValue != null) { b.writeByte(3); writeGUID(b, m.guidValue) }
  if (m.floatValue != null) { b.writeByte(4); b.writeFloat(m.floatValue) }
  if (m.easingData != null) { b.writeByte(5); writeEasingData(b, m.easingData) }
  b.writeByte(0)
  b.leave()
}
export function encodeComponentPropValue(value: T.ComponentPropValue): Uint8Array
export function encodeComponentPropValue(value: T.ComponentPropValue, buffer: ByteBuffer): void
export function encodeComponentPropValue(value: T.ComponentPropValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeComponentPropValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeComponentPropValue(source: Uint8Array | ByteBuffer): T.ComponentPropValue {
  return readComponentPropValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readComponentPropPreferredValues(b: ByteBuffer): T.ComponentPropPreferredValues {
  const r: T.ComponentPropPreferredValues = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readString(); r.stringValues = list; break }
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readInstanceSwapPreferredValue(b); r.instanceSwapValues = list; break }
      default:
        invalidMessage(b, 'ComponentPropPreferredValues')
    }
  }
}
function writeComponentPropPreferredValues(b: ByteBuffer, m: T.ComponentPropPreferredValues) {
  if (m.stringValues != null) { b.writeByte(1); { const list = m.stringValues; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeString(list[i]) } }
  if (m.instanceSwapValues != null) { b.writeByte(2); { const list = m.instanceSwapValues; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeInstanceSwapPreferredValue(b, list[i]) } }
  b.writeByte(0)
}
export function encodeComponentPropPreferredValues(value: T.ComponentPropPreferredValues): Uint8Array
export function encodeComponentPropPreferredValues(value: T.ComponentPropPreferredValues, buffer: ByteBuffer): void
export function encodeComponentPropPreferredValues(value: T.ComponentPropPreferredValues, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeComponentPropPreferredValues(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeComponentPropPreferredValues(source: Uint8Array | ByteBuffer): T.ComponentPropPreferredValues {
  return readComponentPropPreferredValues(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readInstanceSwapPreferredValue(b: ByteBuffer): T.InstanceSwapPreferredValue {
  const r: T.InstanceSwapPreferredValue = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = InstanceSwapPreferredValueType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.key = b.readString(); break
      default:
        invalidMessage(b, 'InstanceSwapPreferredValue')
    }
  }
}
function writeInstanceSwapPreferredValue(b: ByteBuffer, m: T.InstanceSwapPreferredValue) {
  if (m.type != null) { b.writeByte(1); writeInstanceSwapPreferredValueType(b, m.type) }
  if (m.key != null) { b.writeByte(2); b.writeString(m.key) }
  b.writeByte(0)
}
export function encodeInstanceSwapPreferredValue(value: T.InstanceSwapPreferredValue): Uint8Array
export function encodeInstanceSwapPreferredValue(value: T.InstanceSwapPreferredValue, buffer: ByteBuffer): void
export function encodeInstanceSwapPreferredValue(value: T.InstanceSwapPreferredValue, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeInstanceSwapPreferredValue(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeInstanceSwapPreferredValue(source: Uint8Array | ByteBuffer): T.InstanceSwapPreferredValue {
  return readInstanceSwapPreferredValue(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSlotPropConfig(b: ByteBuffer): T.SlotPropConfig {
  const r: T.SlotPropConfig = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.stretchChildOnInsert = b.readBool(); break
      case 2:
        r.displayByDefault = b.readBool(); break
      case 3:
        r.minChildren = b.readUint(); break
      case 4:
        r.maxChildren = b.readUint(); break
      case 5:
        r.allowPreferredValuesOnly = b.readBool(); break
      default:
        invalidMessage(b, 'SlotPropConfig')
    }
  }
}
function writeSlotPropConfig(b: ByteBuffer, m: T.SlotPropConfig) {
  if (m.stretchChildOnInsert != null) { b.writeByte(1); b.writeBool(m.stretchChildOnInsert) }
  if (m.displayByDefault != null) { b.writeByte(2); b.writeBool(m.displayByDefault) }
  if (m.minChildren != null) { b.writeByte(3); b.writeUint(m.minChildren) }
  if (m.maxChildren != null) { b.writeByte(4); b.writeUint(m.maxChildren) }
  if (m.allowPreferredValuesOnly != null) { b.writeByte(5); b.writeBool(m.allowPreferredValuesOnly) }
  b.writeByte(0)
}
export function encodeSlotPropConfig(value: T.SlotPropConfig): Uint8Array
export function encodeSlotPropConfig(value: T.SlotPropConfig, buffer: ByteBuffer): void
export function encodeSlotPropConfig(value: T.SlotPropConfig, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSlotPropConfig(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSlotPropConfig(source: Uint8Array | ByteBuffer): T.SlotPropConfig {
  return readSlotPropConfig(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariantPropSpec(b: ByteBuffer): T.VariantPropSpec {
  const r: T.VariantPropSpec = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.propDefId = readGUID(b); break
      case 2:
        r.value = b.readString(); break
      default:
        invalidMessage(b, 'VariantPropSpec')
    }
  }
}
function writeVariantPropSpec(b: ByteBuffer, m: T.VariantPropSpec) {
  if (m.propDefId != null) { b.writeByte(1); writeGUID(b, m.propDefId) }
  if (m.value != null) { b.writeByte(2); b.writeString(m.value) }
  b.writeByte(0)
}
export function encodeVariantPropSpec(value: T.VariantPropSpec): Uint8Array
export function encodeVariantPropSpec(value: T.VariantPropSpec, buffer: ByteBuffer): void
export function encodeVariantPropSpec(value: T.VariantPropSpec, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariantPropSpec(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariantPropSpec(source: Uint8Array | ByteBuffer): T.VariantPropSpec {
  return readVariantPropSpec(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readStateGroupPropertyValueOrder(b: ByteBuffer): T.StateGroupPropertyValueOrder {
  const r: T.StateGroupPropertyValueOrder = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.property = b.readString(); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readString(); r.values = list; break }
      default:
        invalidMessage(b, 'StateGroupPropertyValueOrder')
    }
  }
}
function writeStateGroupPropertyValueOrder(b: ByteBuffer, m: T.StateGroupPropertyValueOrder) {
  if (m.property != null) { b.writeByte(1); b.writeString(m.property) }
  if (m.values != null) { b.writeByte(2); { const list = m.values; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeString(list[i]) } }
  b.writeByte(0)
}
export function encodeStateGroupPropertyValueOrder(value: T.StateGroupPropertyValueOrder): Uint8Array
export function encodeStateGroupPropertyValueOrder(value: T.StateGroupPropertyValueOrder, buffer: ByteBuffer): void
export function encodeStateGroupPropertyValueOrder(value: T.StateGroupPropertyValueOrder, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeStateGroupPropertyValueOrder(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeStateGroupPropertyValueOrder(source: Uint8Array | ByteBuffer): T.StateGroupPropertyValueOrder {
  return readStateGroupPropertyValueOrder(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSymbolLink(b: ByteBuffer): T.SymbolLink {
  const r: T.SymbolLink = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.uri = b.readString(); break
      case 2:
        r.displayName = b.readString(); break
      case 3:
        r.displayText = b.readString(); break
      default:
        invalidMessage(b, 'SymbolLink')
    }
  }
}
function writeSymbolLink(b: ByteBuffer, m: T.SymbolLink) {
  if (m.uri != null) { b.writeByte(1); b.writeString(m.uri) }
  if (m.displayName != null) { b.writeByte(2); b.writeString(m.displayName) }
  if (m.displayText != null) { b.writeByte(3); b.writeString(m.displayText) }
  b.writeByte(0)
}
export function encodeSymbolLink(value: T.SymbolLink): Uint8Array
export function encodeSymbolLink(value: T.SymbolLink, buffer: ByteBuffer): void
export function encodeSymbolLink(value: T.SymbolLink, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSymbolLink(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSymbolLink(source: Uint8Array | ByteBuffer): T.SymbolLink {
  return readSymbolLink(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSymbolData(b: ByteBuffer): T.SymbolData {
  b.enter()
  const r: T.SymbolData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.symbolID = readGUID(b); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.symbolOverrides = list; break }
      case 3:
        r.uniformScaleFactor = b.readFloat(); break
      default:
        invalidMessage(b, 'SymbolData')
    }
  }
}
function writeSymbolData(b: ByteBuffer, m: T.SymbolData) {
  b.enter()
  if (m.symbolID != null) { b.writeByte(1); writeGUID(b, m.symbolID) }
  if (m.symbolOverrides != null) { b.writeByte(2); { const list = m.symbolOverrides; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) } }
  if (m.uniformScaleFactor != null) { b.writeByte(3); b.writeFloat(m.uniformScaleFactor) }
  b.writeByte(0)
  b.leave()
}
export function encodeSymbolData(value: T.SymbolData): Uint8Array
export function encodeSymbolData(value: T.SymbolData, buffer: ByteBuffer): void
export function encodeSymbolData(value: T.SymbolData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSymbolData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSymbolData(source: Uint8Array | ByteBuffer): T.SymbolData {
  return readSymbolData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readComponentPropAssignment(b: ByteBuffer): T.ComponentPropAssignment {
  b.enter()
  const r: T.ComponentPropAssignment = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.defID = readGUID(b); break
      case 2:
        r.value = readComponentPropValue(b); break
      case 3:
        r.varValue = readVariableData(b); break
      default:
        invalidMessage(b, 'ComponentPropAssignment')
    }
  }
}
function writeComponentPropAssignment(b: ByteBuffer, m: T.ComponentPropAssignment) {
  b.enter()
  if (m.defID != null) { b.writeByte(1); writeGUID(b, m.defID) }
  if (m.value != null) { b.writeByte(2); writeComponentPropValue(b, m.value) }
  if (m.varValue != null) { b.writeByte(3); writeVariableData(b, m.varValue) }
  b.writeByte(0)
  b.leave()
}
export function encodeComponentPropAssignment(value: T.ComponentPropAssignment): Uint8Array
export function encodeComponentPropAssignment(value: T.ComponentPropAssignment, buffer: ByteBuffer): void
export function encodeComponentPropAssignment(value: T.ComponentPropAssignment, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeComponentPropAssignment(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeComponentPropAssignment(source: Uint8Array | ByteBuffer): T.ComponentPropAssignment {
  return readComponentPropAssignment(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readComponentPropRef(b: ByteBuffer): T.ComponentPropRef {
  const r: T.ComponentPropRef = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.nodeField = b.readUint(); break
      case 2:
        r.defID = readGUID(b); break
      case 3:
        r.zombieFallbackName = b.readString(); break
      case 4:
        { const v = ComponentPropNodeField_names[b.readUint()]; if (v !== undefined) r.componentPropNodeField = v; break }
      case 5:
        r.isDeleted = b.readBool(); break
      default:
        invalidMessage(b, 'ComponentPropRef')
    }
  }
}
function writeComponentPropRef(b: ByteBuffer, m: T.ComponentPropRef) {
  if (m.nodeField != null) { b.writeByte(1); b.writeUint(m.nodeField) }
  if (m.defID != null) { b.writeByte(2); writeGUID(b, m.defID) }
  if (m.zombieFallbackName != null) { b.writeByte(3); b.writeString(m.zombieFallbackName) }
  if (m.componentPropNodeField != null) { b.writeByte(4); writeComponentPropNodeField(b, m.componentPropNodeField) }
  if (m.isDeleted != null) { b.writeByte(5); b.writeBool(m.isDeleted) }
  b.writeByte(0)
}
export function encodeComponentPropRef(value: T.ComponentPropRef): Uint8Array
export function encodeComponentPropRef(value: T.ComponentPropRef, buffer: ByteBuffer): void
export function encodeComponentPropRef(value: T.ComponentPropRef, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeComponentPropRef(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeComponentPropRef(source: Uint8Array | ByteBuffer): T.ComponentPropRef {
  return readComponentPropRef(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readInstanceOverrideStash(b: ByteBuffer): T.InstanceOverrideStash {
  b.enter()
  const r: T.InstanceOverrideStash = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        b.leave()
        return r
      case 1:
        r.overridePathOfSwappedInstance = readGUIDPath(b); break
      case 2:
        r.componentKey = b.readString(); break
      case 3:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readNodeChange(b); r.overrides = list; break }
      default:
        invalidMessage(b, 'InstanceOverrideStash')
    }
  }
}
function writeInstanceOverrideStash(b: ByteBuffer, m: T.InstanceOverrideStash) {
  b.enter()
  if (m.overridePathOfSwappedInstance != null) { b.writeByte(1); writeGUIDPath(b, m.overridePathOfSwappedInstance) }
  if (m.componentKey != null) { b.writeByte(2); b.writeString(m.componentKey) }
  if (m.overrides != null) { b.writeByte(3); { const list = m.overrides; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeNodeChange(b, list[i]) } }
  b.writeByte(0)
  b.leave()
}
export function encodeInstanceOverrideStash(value: T.InstanceOverrideStash): Uint8Array
export function encodeInstanceOverrideStash(value: T.InstanceOverrideStash, buffer: ByteBuffer): void
export function encodeInstanceOverrideStash(value: T.InstanceOverrideStash, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeInstanceOverrideStash(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeInstanceOverrideStash(source: Uint8Array | ByteBuffer): T.InstanceOverrideStash {
  return readInstanceOverrideStash(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readCodeSyntaxMap(b: ByteBuffer): T.CodeSyntaxMap {
  const r: T.CodeSyntaxMap = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readCodeSyntaxMapEntry(b); r.entries = list; break }
      default:
        invalidMessage(b, 'CodeSyntaxMap')
    }
  }
}
function writeCodeSyntaxMap(b: ByteBuffer, m: T.CodeSyntaxMap) {
  if (m.entries != null) { b.writeByte(1); { const list = m.entries; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeCodeSyntaxMapEntry(b, list[i]) } }
  b.writeByte(0)
}
export function encodeCodeSyntaxMap(value: T.CodeSyntaxMap): Uint8Array
export function encodeCodeSyntaxMap(value: T.CodeSyntaxMap, buffer: ByteBuffer): void
export function encodeCodeSyntaxMap(value: T.CodeSyntaxMap, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeCodeSyntaxMap(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeCodeSyntaxMap(source: Uint8Array | ByteBuffer): T.CodeSyntaxMap {
  return readCodeSyntaxMap(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readCodeSyntaxMapEntry(b: ByteBuffer): T.CodeSyntaxMapEntry {
  const r: T.CodeSyntaxMapEntry = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = CodeSyntaxPlatform_names[b.readUint()]; if (v !== undefined) r.platform = v; break }
      case 2:
        r.value = b.readString(); break
      default:
        invalidMessage(b, 'CodeSyntaxMapEntry')
    }
  }
}
function writeCodeSyntaxMapEntry(b: ByteBuffer, m: T.CodeSyntaxMapEntry) {
  if (m.platform != null) { b.writeByte(1); writeCodeSyntaxPlatform(b, m.platform) }
  if (m.value != null) { b.writeByte(2); b.writeString(m.value) }
  b.writeByte(0)
}
export function encodeCodeSyntaxMapEntry(value: T.CodeSyntaxMapEntry): Uint8Array
export function encodeCodeSyntaxMapEntry(value: T.CodeSyntaxMapEntry, buffer: ByteBuffer): void
export function encodeCodeSyntaxMapEntry(value: T.CodeSyntaxMapEntry, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeCodeSyntaxMapEntry(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeCodeSyntaxMapEntry(source: Uint8Array | ByteBuffer): T.CodeSyntaxMapEntry {
  return readCodeSyntaxMapEntry(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPluginData(b: ByteBuffer): T.PluginData {
  const r: T.PluginData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.pluginID = b.readString(); break
      case 2:
        r.value = b.readString(); break
      case 3:
        r.key = b.readString(); break
      default:
        invalidMessage(b, 'PluginData')
    }
  }
}
function writePluginData(b: ByteBuffer, m: T.PluginData) {
  if (m.pluginID != null) { b.writeByte(1); b.writeString(m.pluginID) }
  if (m.value != null) { b.writeByte(2); b.writeString(m.value) }
  if (m.key != null) { b.writeByte(3); b.writeString(m.key) }
  b.writeByte(0)
}
export function encodePluginData(value: T.PluginData): Uint8Array
export function encodePluginData(value: T.PluginData, buffer: ByteBuffer): void
export function encodePluginData(value: T.PluginData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePluginData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePluginData(source: Uint8Array | ByteBuffer): T.PluginData {
  return readPluginData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPluginRelaunchData(b: ByteBuffer): T.PluginRelaunchData {
  const r: T.PluginRelaunchData = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.pluginID = b.readString(); break
      case 2:
        r.message = b.readString(); break
      case 3:
        r.command = b.readString(); break
      case 4:
        r.isDeleted = b.readBool(); break
      default:
        invalidMessage(b, 'PluginRelaunchData')
    }
  }
}
function writePluginRelaunchData(b: ByteBuffer, m: T.PluginRelaunchData) {
  if (m.pluginID != null) { b.writeByte(1); b.writeString(m.pluginID) }
  if (m.message != null) { b.writeByte(2); b.writeString(m.message) }
  if (m.command != null) { b.writeByte(3); b.writeString(m.command) }
  if (m.isDeleted != null) { b.writeByte(4); b.writeBool(m.isDeleted) }
  b.writeByte(0)
}
export function encodePluginRelaunchData(value: T.PluginRelaunchData): Uint8Array
export function encodePluginRelaunchData(value: T.PluginRelaunchData, buffer: ByteBuffer): void
export function encodePluginRelaunchData(value: T.PluginRelaunchData, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writePluginRelaunchData(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodePluginRelaunchData(source: Uint8Array | ByteBuffer): T.PluginRelaunchData {
  return readPluginRelaunchData(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readLibraryMoveInfo(b: ByteBuffer): T.LibraryMoveInfo {
  const r: T.LibraryMoveInfo = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.oldKey = b.readString(); break
      case 2:
        r.pasteFileKey = b.readString(); break
      default:
        invalidMessage(b, 'LibraryMoveInfo')
    }
  }
}
function writeLibraryMoveInfo(b: ByteBuffer, m: T.LibraryMoveInfo) {
  if (m.oldKey != null) { b.writeByte(1); b.writeString(m.oldKey) }
  if (m.pasteFileKey != null) { b.writeByte(2); b.writeString(m.pasteFileKey) }
  b.writeByte(0)
}
export function encodeLibraryMoveInfo(value: T.LibraryMoveInfo): Uint8Array
export function encodeLibraryMoveInfo(value: T.LibraryMoveInfo, buffer: ByteBuffer): void
export function encodeLibraryMoveInfo(value: T.LibraryMoveInfo, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeLibraryMoveInfo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeLibraryMoveInfo(source: Uint8Array | ByteBuffer): T.LibraryMoveInfo {
  return readLibraryMoveInfo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readLibrarySubscription(b: ByteBuffer): T.LibrarySubscription {
  const r: T.LibrarySubscription = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.libraryKey = b.readString(); break
      case 2:
        r.name = b.readString(); break
      default:
        invalidMessage(b, 'LibrarySubscription')
    }
  }
}
function writeLibrarySubscription(b: ByteBuffer, m: T.LibrarySubscription) {
  if (m.libraryKey != null) { b.writeByte(1); b.writeString(m.libraryKey) }
  if (m.name != null) { b.writeByte(2); b.writeString(m.name) }
  b.writeByte(0)
}
export function encodeLibrarySubscription(value: T.LibrarySubscription): Uint8Array
export function encodeLibrarySubscription(value: T.LibrarySubscription, buffer: ByteBuffer): void
export function encodeLibrarySubscription(value: T.LibrarySubscription, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeLibrarySubscription(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeLibrarySubscription(source: Uint8Array | ByteBuffer): T.LibrarySubscription {
  return readLibrarySubscription(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readThumbnailInfo(b: ByteBuffer): T.ThumbnailInfo {
  const r: T.ThumbnailInfo = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.nodeID = readGUID(b); break
      case 2:
        r.thumbnailVersion = b.readString(); break
      default:
        invalidMessage(b, 'ThumbnailInfo')
    }
  }
}
function writeThumbnailInfo(b: ByteBuffer, m: T.ThumbnailInfo) {
  if (m.nodeID != null) { b.writeByte(1); writeGUID(b, m.nodeID) }
  if (m.thumbnailVersion != null) { b.writeByte(2); b.writeString(m.thumbnailVersion) }
  b.writeByte(0)
}
export function encodeThumbnailInfo(value: T.ThumbnailInfo): Uint8Array
export function encodeThumbnailInfo(value: T.ThumbnailInfo, buffer: ByteBuffer): void
export function encodeThumbnailInfo(value: T.ThumbnailInfo, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeThumbnailInfo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeThumbnailInfo(source: Uint8Array | ByteBuffer): T.ThumbnailInfo {
  return readThumbnailInfo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEditInfo(b: ByteBuffer): T.EditInfo {
  const r: T.EditInfo = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.timestampIso8601 = b.readString(); break
      case 2:
        r.userId = b.readString(); break
      case 3:
        r.lastEditedAt = b.readUint(); break
      case 4:
        r.createdAt = b.readUint(); break
      default:
        invalidMessage(b, 'EditInfo')
    }
  }
}
function writeEditInfo(b: ByteBuffer, m: T.EditInfo) {
  if (m.timestampIso8601 != null) { b.writeByte(1); b.writeString(m.timestampIso8601) }
  if (m.userId != null) { b.writeByte(2); b.writeString(m.userId) }
  if (m.lastEditedAt != null) { b.writeByte(3); b.writeUint(m.lastEditedAt) }
  if (m.createdAt != null) { b.writeByte(4); b.writeUint(m.createdAt) }
  b.writeByte(0)
}
export function encodeEditInfo(value: T.EditInfo): Uint8Array
export function encodeEditInfo(value: T.EditInfo, buffer: ByteBuffer): void
export function encodeEditInfo(value: T.EditInfo, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEditInfo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEditInfo(source: Uint8Array | ByteBuffer): T.EditInfo {
  return readEditInfo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readSectionStatusInfo(b: ByteBuffer): T.SectionStatusInfo {
  const r: T.SectionStatusInfo = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = SectionStatus_names[b.readUint()]; if (v !== undefined) r.status = v; break }
      case 2:
        r.lastUpdateUnixTimestamp = b.readUint(); break
      case 3:
        r.description = b.readString(); break
      case 4:
        r.userId = b.readString(); break
      case 5:
        { const v = SectionStatus_names[b.readUint()]; if (v !== undefined) r.prevStatus = v; break }
      default:
        invalidMessage(b, 'SectionStatusInfo')
    }
  }
}
function writeSectionStatusInfo(b: ByteBuffer, m: T.SectionStatusInfo) {
  if (m.status != null) { b.writeByte(1); writeSectionStatus(b, m.status) }
  if (m.lastUpdateUnixTimestamp != null) { b.writeByte(2); b.writeUint(m.lastUpdateUnixTimestamp) }
  if (m.description != null) { b.writeByte(3); b.writeString(m.description) }
  if (m.userId != null) { b.writeByte(4); b.writeString(m.userId) }
  if (m.prevStatus != null) { b.writeByte(5); writeSectionStatus(b, m.prevStatus) }
  b.writeByte(0)
}
export function encodeSectionStatusInfo(value: T.SectionStatusInfo): Uint8Array
export function encodeSectionStatusInfo(value: T.SectionStatusInfo, buffer: ByteBuffer): void
export function encodeSectionStatusInfo(value: T.SectionStatusInfo, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeSectionStatusInfo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeSectionStatusInfo(source: Uint8Array | ByteBuffer): T.SectionStatusInfo {
  return readSectionStatusInfo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotation(b: ByteBuffer): T.Annotation {
  const r: T.Annotation = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.label = b.readString(); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAnnotationProperty(b); r.properties = list; break }
      case 3:
        r.labelV2 = b.readString(); break
      case 4:
        r.categoryId = readGUID(b); break
      default:
        invalidMessage(b, 'Annotation')
    }
  }
}
function writeAnnotation(b: ByteBuffer, m: T.Annotation) {
  if (m.label != null) { b.writeByte(1); b.writeString(m.label) }
  if (m.properties != null) { b.writeByte(2); { const list = m.properties; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAnnotationProperty(b, list[i]) } }
  if (m.labelV2 != null) { b.writeByte(3); b.writeString(m.labelV2) }
  if (m.categoryId != null) { b.writeByte(4); writeGUID(b, m.categoryId) }
  b.writeByte(0)
}
export function encodeAnnotation(value: T.Annotation): Uint8Array
export function encodeAnnotation(value: T.Annotation, buffer: ByteBuffer): void
export function encodeAnnotation(value: T.Annotation, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotation(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotation(source: Uint8Array | ByteBuffer): T.Annotation {
  return readAnnotation(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotationProperty(b: ByteBuffer): T.AnnotationProperty {
  const r: T.AnnotationProperty = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = AnnotationPropertyType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      default:
        invalidMessage(b, 'AnnotationProperty')
    }
  }
}
function writeAnnotationProperty(b: ByteBuffer, m: T.AnnotationProperty) {
  if (m.type != null) { b.writeByte(1); writeAnnotationPropertyType(b, m.type) }
  b.writeByte(0)
}
export function encodeAnnotationProperty(value: T.AnnotationProperty): Uint8Array
export function encodeAnnotationProperty(value: T.AnnotationProperty, buffer: ByteBuffer): void
export function encodeAnnotationProperty(value: T.AnnotationProperty, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotationProperty(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotationProperty(source: Uint8Array | ByteBuffer): T.AnnotationProperty {
  return readAnnotationProperty(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotationCategory(b: ByteBuffer): T.AnnotationCategory {
  const r: T.AnnotationCategory = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        { const v = AnnotationCategoryPreset_names[b.readUint()]; if (v !== undefined) r.preset = v; break }
      case 3:
        r.custom = readAnnotationCategoryCustom(b); break
      default:
        invalidMessage(b, 'AnnotationCategory')
    }
  }
}
function writeAnnotationCategory(b: ByteBuffer, m: T.AnnotationCategory) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.preset != null) { b.writeByte(2); writeAnnotationCategoryPreset(b, m.preset) }
  if (m.custom != null) { b.writeByte(3); writeAnnotationCategoryCustom(b, m.custom) }
  b.writeByte(0)
}
export function encodeAnnotationCategory(value: T.AnnotationCategory): Uint8Array
export function encodeAnnotationCategory(value: T.AnnotationCategory, buffer: ByteBuffer): void
export function encodeAnnotationCategory(value: T.AnnotationCategory, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotationCategory(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotationCategory(source: Uint8Array | ByteBuffer): T.AnnotationCategory {
  return readAnnotationCategory(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotationCategoryCustom(b: ByteBuffer): T.AnnotationCategoryCustom {
  const r: T.AnnotationCategoryCustom = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = AnnotationCategoryColor_names[b.readUint()]; if (v !== undefined) r.color = v; break }
      case 2:
        r.customColor = readColor(b); break
      case 3:
        r.label = b.readString(); break
      default:
        invalidMessage(b, 'AnnotationCategoryCustom')
    }
  }
}
function writeAnnotationCategoryCustom(b: ByteBuffer, m: T.AnnotationCategoryCustom) {
  if (m.color != null) { b.writeByte(1); writeAnnotationCategoryColor(b, m.color) }
  if (m.customColor != null) { b.writeByte(2); writeColor(b, m.customColor) }
  if (m.label != null) { b.writeByte(3); b.writeString(m.label) }
  b.writeByte(0)
}
export function encodeAnnotationCategoryCustom(value: T.AnnotationCategoryCustom): Uint8Array
export function encodeAnnotationCategoryCustom(value: T.AnnotationCategoryCustom, buffer: ByteBuffer): void
export function encodeAnnotationCategoryCustom(value: T.AnnotationCategoryCustom, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotationCategoryCustom(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotationCategoryCustom(source: Uint8Array | ByteBuffer): T.AnnotationCategoryCustom {
  return readAnnotationCategoryCustom(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotationCategories(b: ByteBuffer): T.AnnotationCategories {
  const r: T.AnnotationCategories = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.version = b.readUint(); break
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readAnnotationCategory(b); r.items = list; break }
      default:
        invalidMessage(b, 'AnnotationCategories')
    }
  }
}
function writeAnnotationCategories(b: ByteBuffer, m: T.AnnotationCategories) {
  if (m.version != null) { b.writeByte(1); b.writeUint(m.version) }
  if (m.items != null) { b.writeByte(2); { const list = m.items; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeAnnotationCategory(b, list[i]) } }
  b.writeByte(0)
}
export function encodeAnnotationCategories(value: T.AnnotationCategories): Uint8Array
export function encodeAnnotationCategories(value: T.AnnotationCategories, buffer: ByteBuffer): void
export function encodeAnnotationCategories(value: T.AnnotationCategories, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotationCategories(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotationCategories(source: Uint8Array | ByteBuffer): T.AnnotationCategories {
  return readAnnotationCategories(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readAnnotationMeasurement(b: ByteBuffer): T.AnnotationMeasurement {
  const r: T.AnnotationMeasurement = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.id = readGUID(b); break
      case 2:
        r.fromNode = readGUID(b); break
      case 3:
        r.toNode = readGUID(b); break
      case 4:
        { const v = AnnotationMeasurementNodeSide_names[b.readUint()]; if (v !== undefined) r.fromNodeSide = v; break }
      case 5:
        r.toSameSide = b.readBool(); break
      case 6:
        r.innerOffsetRelative = b.readFloat(); break
      case 7:
        r.outerOffsetFixed = b.readFloat(); break
      case 8:
        r.toNodeStablePath = readGUIDPath(b); break
      case 9:
        r.freeText = b.readString(); break
      default:
        invalidMessage(b, 'AnnotationMeasurement')
    }
  }
}
function writeAnnotationMeasurement(b: ByteBuffer, m: T.AnnotationMeasurement) {
  if (m.id != null) { b.writeByte(1); writeGUID(b, m.id) }
  if (m.fromNode != null) { b.writeByte(2); writeGUID(b, m.fromNode) }
  if (m.toNode != null) { b.writeByte(3); writeGUID(b, m.toNode) }
  if (m.fromNodeSide != null) { b.writeByte(4); writeAnnotationMeasurementNodeSide(b, m.fromNodeSide) }
  if (m.toSameSide != null) { b.writeByte(5); b.writeBool(m.toSameSide) }
  if (m.innerOffsetRelative != null) { b.writeByte(6); b.writeFloat(m.innerOffsetRelative) }
  if (m.outerOffsetFixed != null) { b.writeByte(7); b.writeFloat(m.outerOffsetFixed) }
  if (m.toNodeStablePath != null) { b.writeByte(8); writeGUIDPath(b, m.toNodeStablePath) }
  if (m.freeText != null) { b.writeByte(9); b.writeString(m.freeText) }
  b.writeByte(0)
}
export function encodeAnnotationMeasurement(value: T.AnnotationMeasurement): Uint8Array
export function encodeAnnotationMeasurement(value: T.AnnotationMeasurement, buffer: ByteBuffer): void
export function encodeAnnotationMeasurement(value: T.AnnotationMeasurement, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeAnnotationMeasurement(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeAnnotationMeasurement(source: Uint8Array | ByteBuffer): T.AnnotationMeasurement {
  return readAnnotationMeasurement(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEditScopeInfo(b: ByteBuffer): T.EditScopeInfo {
  const r: T.EditScopeInfo = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readEditScopeStack(b); r.editScopeStacks = list; break }
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readEditScopeSnapshot(b); r.snapshots = list; break }
      default:
        invalidMessage(b, 'EditScopeInfo')
    }
  }
}
function writeEditScopeInfo(b: ByteBuffer, m: T.EditScopeInfo) {
  if (m.editScopeStacks != null) { b.writeByte(1); { const list = m.editScopeStacks; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeEditScopeStack(b, list[i]) } }
  if (m.snapshots != null) { b.writeByte(2); { const list = m.snapshots; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeEditScopeSnapshot(b, list[i]) } }
  b.writeByte(0)
}
export function encodeEditScopeInfo(value: T.EditScopeInfo): Uint8Array
export function encodeEditScopeInfo(value: T.EditScopeInfo, buffer: ByteBuffer): void
export function encodeEditScopeInfo(value: T.EditScopeInfo, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEditScopeInfo(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEditScopeInfo(source: Uint8Array | ByteBuffer): T.EditScopeInfo {
  return readEditScopeInfo(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEditScopeSnapshot(b: ByteBuffer): T.EditScopeSnapshot {
  const r: T.EditScopeSnapshot = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readEditScopeStack(b); r.frames = list; break }
      case 2:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = b.readUint(); r.nodeChangeFieldNumbers = list; break }
      default:
        invalidMessage(b, 'EditScopeSnapshot')
    }
  }
}
function writeEditScopeSnapshot(b: ByteBuffer, m: T.EditScopeSnapshot) {
  if (m.frames != null) { b.writeByte(1); { const list = m.frames; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeEditScopeStack(b, list[i]) } }
  if (m.nodeChangeFieldNumbers != null) { b.writeByte(2); { const list = m.nodeChangeFieldNumbers; b.writeUint(list.length); for (let i = 0; i < list.length; i++) b.writeUint(list[i]) } }
  b.writeByte(0)
}
export function encodeEditScopeSnapshot(value: T.EditScopeSnapshot): Uint8Array
export function encodeEditScopeSnapshot(value: T.EditScopeSnapshot, buffer: ByteBuffer): void
export function encodeEditScopeSnapshot(value: T.EditScopeSnapshot, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEditScopeSnapshot(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEditScopeSnapshot(source: Uint8Array | ByteBuffer): T.EditScopeSnapshot {
  return readEditScopeSnapshot(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEditScopeStack(b: ByteBuffer): T.EditScopeStack {
  const r: T.EditScopeStack = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readEditScope(b); r.stack = list; break }
      default:
        invalidMessage(b, 'EditScopeStack')
    }
  }
}
function writeEditScopeStack(b: ByteBuffer, m: T.EditScopeStack) {
  if (m.stack != null) { b.writeByte(1); { const list = m.stack; b.writeUint(list.length); for (let i = 0; i < list.length; i++) writeEditScope(b, list[i]) } }
  b.writeByte(0)
}
export function encodeEditScopeStack(value: T.EditScopeStack): Uint8Array
export function encodeEditScopeStack(value: T.EditScopeStack, buffer: ByteBuffer): void
export function encodeEditScopeStack(value: T.EditScopeStack, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEditScopeStack(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEditScopeStack(source: Uint8Array | ByteBuffer): T.EditScopeStack {
  return readEditScopeStack(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readEditScope(b: ByteBuffer): T.EditScope {
  const r: T.EditScope = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = EditScopeType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.label = b.readString(); break
      case 3:
        { const v = EditorType_names[b.readUint()]; if (v !== undefined) r.editorType = v; break }
      default:
        invalidMessage(b, 'EditScope')
    }
  }
}
function writeEditScope(b: ByteBuffer, m: T.EditScope) {
  if (m.type != null) { b.writeByte(1); writeEditScopeType(b, m.type) }
  if (m.label != null) { b.writeByte(2); b.writeString(m.label) }
  if (m.editorType != null) { b.writeByte(3); writeEditorType(b, m.editorType) }
  b.writeByte(0)
}
export function encodeEditScope(value: T.EditScope): Uint8Array
export function encodeEditScope(value: T.EditScope, buffer: ByteBuffer): void
export function encodeEditScope(value: T.EditScope, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeEditScope(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeEditScope(source: Uint8Array | ByteBuffer): T.EditScope {
  return readEditScope(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readScatterStrokeSettings(b: ByteBuffer): T.ScatterStrokeSettings {
  const r: T.ScatterStrokeSettings = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.gap = b.readFloat(); break
      case 2:
        r.wiggle = b.readFloat(); break
      case 3:
        r.angularJitter = b.readFloat(); break
      case 4:
        r.rotation = b.readFloat(); break
      case 5:
        r.sizeJitter = b.readFloat(); break
      default:
        invalidMessage(b, 'ScatterStrokeSettings')
    }
  }
}
function writeScatterStrokeSettings(b: ByteBuffer, m: T.ScatterStrokeSettings) {
  if (m.gap != null) { b.writeByte(1); b.writeFloat(m.gap) }
  if (m.wiggle != null) { b.writeByte(2); b.writeFloat(m.wiggle) }
  if (m.angularJitter != null) { b.writeByte(3); b.writeFloat(m.angularJitter) }
  if (m.rotation != null) { b.writeByte(4); b.writeFloat(m.rotation) }
  if (m.sizeJitter != null) { b.writeByte(5); b.writeFloat(m.sizeJitter) }
  b.writeByte(0)
}
export function encodeScatterStrokeSettings(value: T.ScatterStrokeSettings): Uint8Array
export function encodeScatterStrokeSettings(value: T.ScatterStrokeSettings, buffer: ByteBuffer): void
export function encodeScatterStrokeSettings(value: T.ScatterStrokeSettings, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeScatterStrokeSettings(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeScatterStrokeSettings(source: Uint8Array | ByteBuffer): T.ScatterStrokeSettings {
  return readScatterStrokeSettings(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readStretchStrokeSettings(b: ByteBuffer): T.StretchStrokeSettings {
  const r: T.StretchStrokeSettings = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = BrushOrientation_names[b.readUint()]; if (v !== undefined) r.orientation = v; break }
      default:
        invalidMessage(b, 'StretchStrokeSettings')
    }
  }
}
function writeStretchStrokeSettings(b: ByteBuffer, m: T.StretchStrokeSettings) {
  if (m.orientation != null) { b.writeByte(1); writeBrushOrientation(b, m.orientation) }
  b.writeByte(0)
}
export function encodeStretchStrokeSettings(value: T.StretchStrokeSettings): Uint8Array
export function encodeStretchStrokeSettings(value: T.StretchStrokeSettings, buffer: ByteBuffer): void
export function encodeStretchStrokeSettings(value: T.StretchStrokeSettings, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeStretchStrokeSettings(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeStretchStrokeSettings(source: Uint8Array | ByteBuffer): T.StretchStrokeSettings {
  return readStretchStrokeSettings(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readDynamicStrokeSettings(b: ByteBuffer): T.DynamicStrokeSettings {
  const r: T.DynamicStrokeSettings = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.frequency = b.readFloat(); break
      case 2:
        r.wiggle = b.readFloat(); break
      case 3:
        r.smoothen = b.readFloat(); break
      default:
        invalidMessage(b, 'DynamicStrokeSettings')
    }
  }
}
function writeDynamicStrokeSettings(b: ByteBuffer, m: T.DynamicStrokeSettings) {
  if (m.frequency != null) { b.writeByte(1); b.writeFloat(m.frequency) }
  if (m.wiggle != null) { b.writeByte(2); b.writeFloat(m.wiggle) }
  if (m.smoothen != null) { b.writeByte(3); b.writeFloat(m.smoothen) }
  b.writeByte(0)
}
export function encodeDynamicStrokeSettings(value: T.DynamicStrokeSettings): Uint8Array
export function encodeDynamicStrokeSettings(value: T.DynamicStrokeSettings, buffer: ByteBuffer): void
export function encodeDynamicStrokeSettings(value: T.DynamicStrokeSettings, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeDynamicStrokeSettings(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeDynamicStrokeSettings(source: Uint8Array | ByteBuffer): T.DynamicStrokeSettings {
  return readDynamicStrokeSettings(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVariableWidthPoint(b: ByteBuffer): T.VariableWidthPoint {
  const r: T.VariableWidthPoint = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.position = b.readFloat(); break
      case 2:
        r.ascent = b.readFloat(); break
      case 3:
        r.descent = b.readFloat(); break
      case 4:
        r.segmentId = b.readInt(); break
      default:
        invalidMessage(b, 'VariableWidthPoint')
    }
  }
}
function writeVariableWidthPoint(b: ByteBuffer, m: T.VariableWidthPoint) {
  if (m.position != null) { b.writeByte(1); b.writeFloat(m.position) }
  if (m.ascent != null) { b.writeByte(2); b.writeFloat(m.ascent) }
  if (m.descent != null) { b.writeByte(3); b.writeFloat(m.descent) }
  if (m.segmentId != null) { b.writeByte(4); b.writeInt(m.segmentId) }
  b.writeByte(0)
}
export function encodeVariableWidthPoint(value: T.VariableWidthPoint): Uint8Array
export function encodeVariableWidthPoint(value: T.VariableWidthPoint, buffer: ByteBuffer): void
export function encodeVariableWidthPoint(value: T.VariableWidthPoint, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVariableWidthPoint(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVariableWidthPoint(source: Uint8Array | ByteBuffer): T.VariableWidthPoint {
  return readVariableWidthPoint(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTransformModifier(b: ByteBuffer): T.TransformModifier {
  const r: T.TransformModifier = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        { const v = TransformModifierType_names[b.readUint()]; if (v !== undefined) r.type = v; break }
      case 2:
        r.offset = readVector(b); break
      case 3:
        r.visible = b.readBool(); break
      case 4:
        r.count = b.readUint(); break
      case 5:
        { const v = RepeatType_names[b.readUint()]; if (v !== undefined) r.repeatType = v; break }
      case 6:
        { const v = EffectAxis_names[b.readUint()]; if (v !== undefined) r.axis = v; break }
      case 7:
        { const v = UnitType_names[b.readUint()]; if (v !== undefined) r.unitType = v; break }
      case 8:
        { const v = RepeatOrder_names[b.readUint()]; if (v !== undefined) r.order = v; break }
      case 9:
        r.skewX = b.readFloat(); break
      case 10:
        r.skewY = b.readFloat(); break
      default:
        invalidMessage(b, 'TransformModifier')
    }
  }
}
function writeTransformModifier(b: ByteBuffer, m: T.TransformModifier) {
  if (m.type != null) { b.writeByte(1); writeTransformModifierType(b, m.type) }
  if (m.offset != null) { b.writeByte(2); writeVector(b, m.offset) }
  if (m.visible != null) { b.writeByte(3); b.writeBool(m.visible) }
  if (m.count != null) { b.writeByte(4); b.writeUint(m.count) }
  if (m.repeatType != null) { b.writeByte(5); writeRepeatType(b, m.repeatType) }
  if (m.axis != null) { b.writeByte(6); writeEffectAxis(b, m.axis) }
  if (m.unitType != null) { b.writeByte(7); writeUnitType(b, m.unitType) }
  if (m.order != null) { b.writeByte(8); writeRepeatOrder(b, m.order) }
  if (m.skewX != null) { b.writeByte(9); b.writeFloat(m.skewX) }
  if (m.skewY != null) { b.writeByte(10); b.writeFloat(m.skewY) }
  b.writeByte(0)
}
export function encodeTransformModifier(value: T.TransformModifier): Uint8Array
export function encodeTransformModifier(value: T.TransformModifier, buffer: ByteBuffer): void
export function encodeTransformModifier(value: T.TransformModifier, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTransformModifier(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTransformModifier(source: Uint8Array | ByteBuffer): T.TransformModifier {
  return readTransformModifier(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readTextPathStart(b: ByteBuffer): T.TextPathStart {
  const r: T.TextPathStart = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.tValue = b.readFloat(); break
      case 2:
        r.forward = b.readBool(); break
      default:
        invalidMessage(b, 'TextPathStart')
    }
  }
}
function writeTextPathStart(b: ByteBuffer, m: T.TextPathStart) {
  if (m.tValue != null) { b.writeByte(1); b.writeFloat(m.tValue) }
  if (m.forward != null) { b.writeByte(2); b.writeBool(m.forward) }
  b.writeByte(0)
}
export function encodeTextPathStart(value: T.TextPathStart): Uint8Array
export function encodeTextPathStart(value: T.TextPathStart, buffer: ByteBuffer): void
export function encodeTextPathStart(value: T.TextPathStart, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeTextPathStart(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeTextPathStart(source: Uint8Array | ByteBuffer): T.TextPathStart {
  return readTextPathStart(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readVideoPlayback(b: ByteBuffer): T.VideoPlayback {
  const r: T.VideoPlayback = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r
      case 1:
        r.autoplay = b.readBool(); break
      case 2:
        r.mediaLoop = b.readBool(); break
      case 3:
        r.muted = b.readBool(); break
      case 4:
        r.showControls = b.readBool(); break
      case 5:
        r.startTimeMs = b.readUint(); break
      case 6:
        r.endTimeMs = b.readUint(); break
      default:
        invalidMessage(b, 'VideoPlayback')
    }
  }
}
function writeVideoPlayback(b: ByteBuffer, m: T.VideoPlayback) {
  if (m.autoplay != null) { b.writeByte(1); b.writeBool(m.autoplay) }
  if (m.mediaLoop != null) { b.writeByte(2); b.writeBool(m.mediaLoop) }
  if (m.muted != null) { b.writeByte(3); b.writeBool(m.muted) }
  if (m.showControls != null) { b.writeByte(4); b.writeBool(m.showControls) }
  if (m.startTimeMs != null) { b.writeByte(5); b.writeUint(m.startTimeMs) }
  if (m.endTimeMs != null) { b.writeByte(6); b.writeUint(m.endTimeMs) }
  b.writeByte(0)
}
export function encodeVideoPlayback(value: T.VideoPlayback): Uint8Array
export function encodeVideoPlayback(value: T.VideoPlayback, buffer: ByteBuffer): void
export function encodeVideoPlayback(value: T.VideoPlayback, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeVideoPlayback(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeVideoPlayback(source: Uint8Array | ByteBuffer): T.VideoPlayback {
  return readVideoPlayback(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved1(b: ByteBuffer): T.Reserved1 {
  const r: T.Reserved1 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved1')
    }
  }
}
function writeReserved1(b: ByteBuffer, m: T.Reserved1) {
  b.writeByte(0)
}
export function encodeReserved1(value: T.Reserved1): Uint8Array
export function encodeReserved1(value: T.Reserved1, buffer: ByteBuffer): void
export function encodeReserved1(value: T.Reserved1, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved1(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved1(source: Uint8Array | ByteBuffer): T.Reserved1 {
  return readReserved1(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved2(b: ByteBuffer): T.Reserved2 {
  const r: T.Reserved2 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved2')
    }
  }
}
function writeReserved2(b: ByteBuffer, m: T.Reserved2) {
  b.writeByte(0)
}
export function encodeReserved2(value: T.Reserved2): Uint8Array
export function encodeReserved2(value: T.Reserved2, buffer: ByteBuffer): void
export function encodeReserved2(value: T.Reserved2, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved2(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved2(source: Uint8Array | ByteBuffer): T.Reserved2 {
  return readReserved2(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved3(b: ByteBuffer): T.Reserved3 {
  const r: T.Reserved3 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved3')
    }
  }
}
function writeReserved3(b: ByteBuffer, m: T.Reserved3) {
  b.writeByte(0)
}
export function encodeReserved3(value: T.Reserved3): Uint8Array
export function encodeReserved3(value: T.Reserved3, buffer: ByteBuffer): void
export function encodeReserved3(value: T.Reserved3, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved3(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved3(source: Uint8Array | ByteBuffer): T.Reserved3 {
  return readReserved3(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved4(b: ByteBuffer): T.Reserved4 {
  const r: T.Reserved4 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved4')
    }
  }
}
function writeReserved4(b: ByteBuffer, m: T.Reserved4) {
  b.writeByte(0)
}
export function encodeReserved4(value: T.Reserved4): Uint8Array
export function encodeReserved4(value: T.Reserved4, buffer: ByteBuffer): void
export function encodeReserved4(value: T.Reserved4, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved4(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved4(source: Uint8Array | ByteBuffer): T.Reserved4 {
  return readReserved4(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved5(b: ByteBuffer): T.Reserved5 {
  const r: T.Reserved5 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved5')
    }
  }
}
function writeReserved5(b: ByteBuffer, m: T.Reserved5) {
  b.writeByte(0)
}
export function encodeReserved5(value: T.Reserved5): Uint8Array
export function encodeReserved5(value: T.Reserved5, buffer: ByteBuffer): void
export function encodeReserved5(value: T.Reserved5, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved5(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved5(source: Uint8Array | ByteBuffer): T.Reserved5 {
  return readReserved5(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved6(b: ByteBuffer): T.Reserved6 {
  const r: T.Reserved6 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved6')
    }
  }
}
function writeReserved6(b: ByteBuffer, m: T.Reserved6) {
  b.writeByte(0)
}
export function encodeReserved6(value: T.Reserved6): Uint8Array
export function encodeReserved6(value: T.Reserved6, buffer: ByteBuffer): void
export function encodeReserved6(value: T.Reserved6, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved6(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved6(source: Uint8Array | ByteBuffer): T.Reserved6 {
  return readReserved6(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved7(b: ByteBuffer): T.Reserved7 {
  const r: T.Reserved7 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved7')
    }
  }
}
function writeReserved7(b: ByteBuffer, m: T.Reserved7) {
  b.writeByte(0)
}
export function encodeReserved7(value: T.Reserved7): Uint8Array
export function encodeReserved7(value: T.Reserved7, buffer: ByteBuffer): void
export function encodeReserved7(value: T.Reserved7, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved7(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved7(source: Uint8Array | ByteBuffer): T.Reserved7 {
  return readReserved7(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved8(b: ByteBuffer): T.Reserved8 {
  const r: T.Reserved8 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved8')
    }
  }
}
function writeReserved8(b: ByteBuffer, m: T.Reserved8) {
  b.writeByte(0)
}
export function encodeReserved8(value: T.Reserved8): Uint8Array
export function encodeReserved8(value: T.Reserved8, buffer: ByteBuffer): void
export function encodeReserved8(value: T.Reserved8, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved8(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved8(source: Uint8Array | ByteBuffer): T.Reserved8 {
  return readReserved8(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readReserved9(b: ByteBuffer): T.Reserved9 {
  const r: T.Reserved9 = {}
  for (;;) {
    const id = b.readUint()
    switch (id) {
      case 0:
        return r

      default:
        invalidMessage(b, 'Reserved9')
    }
  }
}
function writeReserved9(b: ByteBuffer, m: T.Reserved9) {
  b.writeByte(0)
}
export function encodeReserved9(value: T.Reserved9): Uint8Array
export function encodeReserved9(value: T.Reserved9, buffer: ByteBuffer): void
export function encodeReserved9(value: T.Reserved9, buffer?: ByteBuffer): Uint8Array | undefined {
  const b = buffer ?? new ByteBuffer()
  writeReserved9(b, value)
  return buffer ? undefined : b.toBytes()
}
export function decodeReserved9(source: Uint8Array | ByteBuffer): T.Reserved9 {
  return readReserved9(source instanceof ByteBuffer ? source : new ByteBuffer(source))
}

function readPaintList(b: ByteBuffer): T.Paint[] { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readPaint(b); return list }
function readEffectList(b: ByteBuffer): T.Effect[] { const n = b.readCount(1); const list = emptyList<any>(n); for (let i = 0; i < n; i++) list[i] = readEffect(b); return list }