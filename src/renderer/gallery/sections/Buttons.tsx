/*
 * Renders the button part of the gallery: one row for each entry of VARIANTS, showing the same
 * five buttons (plain, with an icon, large, loading, disabled), then a row of icon and toggle
 * buttons. The first toggle is the only sample with state behind it; the others show fixed props.
 */
import { useState } from 'react'
import { MIXED, type Mixed } from '../../../shared/design/interaction.ts'
import { Button, IconButton, ToggleIconButton, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

/**
 * Each string is at once the React key, the row title and the variant prop, so the entries must
 * stay unique. Without as const they would widen to string and lose the literal types that the
 * variant prop is checked against.
 */
const VARIANTS = [
  'primary',
  'secondary',
  'destructive',
  'destructive-secondary',
  'ghost',
  'link',
  'tinted',
] as const

export function ButtonSamples() {
  const t = useT()
  // Starts as MIXED so that the toggle shows its third state on load. The explicit union is needed
  // because setPressed later stores plain booleans in the same state.
  const [pressed, setPressed] = useState<boolean | Mixed>(MIXED)
  return (
    <>
      {VARIANTS.map((variant) => (
        <SampleRow key={variant} title={variant}>
          <Button variant={variant}>{t('Save changes')}</Button>
          <Button variant={variant} icon="24.plus.small">
            {t('Add')}
          </Button>
          <Button variant={variant} size="large">
            {t('Save changes')}
          </Button>
          <Button variant={variant} loading>
            {t('Save changes')}
          </Button>
          <Button variant={variant} disabled>
            {t('Save changes')}
          </Button>
        </SampleRow>
      ))}
      <SampleRow title="icon buttons">
        <IconButton icon="24.plus" label={t('Add')} shortcut="A" />
        <IconButton icon="24.more" label={t('More')} tone="secondary" />
        <IconButton icon="24.search" label={t('Search')} size="large" />
        <IconButton icon="24.trash" label={t('Delete')} disabled />
        <ToggleIconButton
          icon="24.link"
          label={t('Keep ratio')}
          pressed={pressed}
          onPressedChange={setPressed}
        />
        <ToggleIconButton icon="24.eye.small" label={t('Show')} pressed />
        <ToggleIconButton icon="24.eye.small" label={t('Show')} pressed={false} />
      </SampleRow>
    </>
  )
}
