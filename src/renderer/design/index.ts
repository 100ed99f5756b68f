/**
 * The application's design system. Import all controls from this file; `npm run gallery` shows them in every state.
 *
 * Texts       `useT()` in components, `t` and `tp` elsewhere (`src/shared/i18n`)
 * Buttons     Button, IconButton, ToggleIconButton
 * Fields      TextInput, TextArea, SearchField, InlineEdit, Slider, FieldPrefix,
 *             NumericInput (accepts calculations, arrow keys, dragging and the mouse wheel)
 * Colour      ColorInput (a field), ColorPicker (any paint), Swatch
 * Choices     Tabs, SegmentedControl, Select, Checkbox, Switch, RadioGroup, AlignmentMatrix
 * Menus       MenuButton, ContextMenu; both take a list of MenuEntry
 * Side panels PanelSection, PropertyGrid with PropertyRow, LayerRow, PageRow, ResizeHandle
 * Long lists  VirtualList (renders only visible rows), ScrollArea
 * Files       CollectionView with FileCard, FolderCard, FileRow or ListRow; ListHeader, Breadcrumb
 * Navigation  Rail with RailItem, SidebarItem, SidebarHeader
 * Tools       EditorToolbar; Toolbar with ToolButton and ToolTextButton; HelpButton
 * Floating    Dialog (modal), Popover (closes when the user clicks elsewhere), FloatingPanel (stays open)
 * Tab strip   TabBar, Tab, GroupLabel, TabBarUpdate
 * Overlays    Portal, useDismiss, useFocusScope, place; TooltipManager and ToastHost once per page.
 *             Use `tooltipProps` for tooltips and `showToast` for toasts
 * Display     Icon, AgentLogo, Spinner, Avatar, Badge, Banner, Divider, EmptyState, KeyCap, Kbd, CodeBlock, Skeleton
 * Theme       `useApplyTheme()` once per page; `useTheme`, `setThemePreference`
 *
 * Controls don't store data: they show the values of their props, and report what the user does. Styles are plain CSS
 * in cascade layers, with the design tokens as custom properties (`--ds-…`, `--vuzir-color-…`). Rules in `@layer app`
 * override those of the controls.
 */

export { BLEND_MODE_LABELS, BLEND_MODE_MENU } from '../../shared/design/blend-modes.ts'
export { CHROME_COLORS, canvasChrome, canvasChromeMetrics } from '../../shared/design/chrome.ts'
export {
  hexToRgba,
  normalizeHex,
  p3ToSrgb,
  rgbToHex,
  rgbToHsl,
  rgbToHsv,
  srgbToP3,
} from '../../shared/design/color.ts'
export { commonContrastCategory, contrastCategoryOf, contrastRatio } from '../../shared/design/contrast.ts'
export {
  evaluateConstantExpression,
  evaluateExpression,
  formatNumber,
  parseExpression,
  resolveTypedNumber,
  roundAndClamp,
} from '../../shared/design/expression.ts'
export {
  type ChangeInfo,
  capturePointer,
  type ExitReason,
  isMixed,
  MIXED,
  type Mixed,
} from '../../shared/design/interaction.ts'
export { formatShortcut, IS_MAC } from '../../shared/design/keys.ts'
export { sortStops } from '../../shared/design/mix.ts'
export { type PickerPaint, previewPaintCss } from '../../shared/design/paint.ts'
export { parseCssColor } from '../../shared/design/parse-color.ts'
export { appColor, vuzirColor } from '../../shared/design/theme-colors.ts'
export { elevation, motion, radius, size, space, text, z } from '../../shared/design/tokens.ts'
export { type EditorModeId, toolGroupOf } from '../../shared/design/tool-groups.ts'
export { TOOLS, type ToolId } from '../../shared/design/tools.ts'
export { useT } from '../boot/locale.ts'
export { Banner } from './basic/Banner.tsx'
export * from './basic/Button.tsx'
export { CodeBlock } from './basic/CodeBlock.tsx'
export { type Segment, SegmentedControl } from './basic/SegmentedControl.tsx'
export * from './basic/Small.tsx'
export { Spinner } from './basic/Spinner.tsx'
export { type TabOption, Tabs } from './basic/Tabs.tsx'
export { ColorInput, type ColorInputProps } from './color/ColorInput.tsx'
export { ColorPicker, type ColorPickerProps, PAINT_TABS, paintTabOf } from './color/ColorPicker.tsx'
export { preferredColorFormat } from './color/color-format.ts'
export { Swatch } from './color/Swatch.tsx'
export { ScreenColorConverter } from './color/screen-color.ts'
export { cx } from './cx.ts'
export {
  type Alignment,
  AlignmentMatrix,
  alignmentOfCell,
  isCellSelected,
} from './fields/AlignmentMatrix.tsx'
export { Checkbox, Switch } from './fields/Checkbox.tsx'
export { FieldPrefix } from './fields/FieldPrefix.tsx'
export { InlineEdit, renameSelection } from './fields/InlineEdit.tsx'
export { RadioGroup } from './fields/RadioGroup.tsx'
export { RenameField } from './fields/RenameField.tsx'
export { type ListCommand, toggleListKeepingCaret } from './fields/rich-list.ts'
export { SearchField } from './fields/SearchField.tsx'
export { nearestSliderValue, Slider, sliderFraction } from './fields/Slider.tsx'
export { selectAllOnClick } from './fields/select-all.ts'
export { TextArea } from './fields/TextArea.tsx'
export { TextInput } from './fields/TextInput.tsx'
export { Breadcrumb, type CrumbItem } from './files/Breadcrumb.tsx'
export { CollectionView } from './files/CollectionView.tsx'
export { FileCard, FileKindIcon, FileRow, FolderCard, formatEdited } from './files/cards.tsx'
export { dropIndexAt, findIdsIntersectingRect, nextItemIndexForKey } from './files/collection.ts'
export * from './files/folder-colors.tsx'
export {
  gridTemplateColumnsOf,
  type ListColumn,
  ListHeader,
  ListRow,
  type SortState,
  sortAfterClick,
} from './files/ListView.tsx'
export * from './files/navigation.tsx'
export { AgentLogo, hasAgentLogo, Icon } from './icons/Icon.tsx'
export { ICON_NAMES, type IconName, iconBoxSize } from './icons/icons.ts'
export { moveFocusByKey, nextEnabledIndex, nextIndexForKey } from './lists/roving-focus.ts'
export { ScrollArea } from './lists/ScrollArea.tsx'
export {
  idsInListOrder,
  selectionAfterArrowKey,
  selectionAfterClick,
  selectionModifiersOf,
  useListSelection,
} from './lists/selection.ts'
export { suggestionKeyAction } from './lists/suggestion-keys.ts'
export { createTypeaheadBuffer, findTypeaheadMatch } from './lists/typeahead.ts'
export { type StickyBlock, VirtualList } from './lists/VirtualList.tsx'
export { rowRangeToRender, scrollbarThumbGeometry, shrinkableListStyle } from './lists/windowing.ts'
export { ContextMenu, type ContextMenuProps } from './menus/ContextMenu.tsx'
export type { SelectOption } from './menus/Listbox.tsx'
export { MenuButton, type MenuButtonProps } from './menus/MenuButton.tsx'
export {
  type MenuEntry,
  type MenuItem,
  removeExtraSeparators,
  toNativeTemplate,
} from './menus/menu-entries.ts'
export { Select, type SelectProps } from './menus/Select.tsx'
export { hapticTick } from './numbers/haptic.ts'
export { NumericInput, type NumericInputProps } from './numbers/NumericInput.tsx'
export {
  applyScrubOffset,
  scrubSpeedAt,
  scrubSpeedLabel,
  valueAfterKeyStep,
  valueAfterScrub,
} from './numbers/stepping.ts'
export { finishScrubs } from './numbers/use-scrub.ts'
export { copyTextWithToast } from './overlay/copy-text.ts'
export { Dialog, type DialogProps } from './overlay/Dialog.tsx'
export {
  FocusTrap,
  focusableElements,
  ReturnFocusProvider,
  restoreFocusIfLost,
  useFocusScope,
  useReturnFocus,
} from './overlay/focus.tsx'
export { isPressOnHeaderControl, startHeaderDrag } from './overlay/header-drag.ts'
export { FloatingPanel, type Placement, Popover, type PopoverProps } from './overlay/Popover.tsx'
export { getOrCreateOverlayRoot, OverlayWindow, Portal, useOverlayWindow } from './overlay/portal.tsx'
export * from './overlay/position.ts'
export { Toast, ToastHost } from './overlay/Toast.tsx'
export { TooltipBubble, TooltipManager, tooltipProps } from './overlay/Tooltip.tsx'
export {
  currentToast,
  dismissToast,
  showToast,
  type ToastOptions,
  toastDuration,
  updateToast,
} from './overlay/toasts.ts'
export { useDismiss } from './overlay/use-dismiss.ts'
export * from './panels/LayerRow.tsx'
export { PageRow } from './panels/PageRow.tsx'
export { PanelSection, PropertyGrid, PropertyRow } from './panels/PanelSection.tsx'
export { ResizeHandle } from './panels/ResizeHandle.tsx'
export { AppUpdateStatus, type UpdateNotice } from './strip/AppUpdateStatus.tsx'
export { type StripTab, Tab } from './strip/Tab.tsx'
export { TabBar, type TabBarProps } from './strip/TabBar.tsx'
export { type StripGroup, TabGroupLabel } from './strip/TabGroupLabel.tsx'
export { clearTextWidths, onFontsLoaded, textWidth } from './text-width.ts'
export * from './theme.ts'
export { EditorToolbar } from './toolbar/EditorToolbar.tsx'
export * from './toolbar/Toolbar.tsx'
export { useNow } from './use-now.ts'
