/*
 * Lets the user pick the image model of a team member. The menu works with text values and the
 * caller with routes, so the current route becomes an option id on the way in and the chosen id
 * becomes a route again on the way out. Null stands for the manager's model and is shown as SAME.
 */
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { Select, useT } from '../../../design/index.ts'
import { useRead } from '../../../reads.ts'
import { aiClient } from '../../ai/client.ts'
import { imageRouteOptions, optionOfRoute, routeOfOption } from '../../ai/image-routes.ts'
import { Field, Part } from '../rows.tsx'

/** No option of a route can be this: those hold a bar. */
const SAME = 'same'

interface ImageFieldProps {
  image: AiRoute | null
  onChange: (image: AiRoute | null) => void
}

/** Who makes a member's pictures. */
export function ImageField({ image, onChange }: ImageFieldProps) {
  const t = useT()
  const { data = [] } = useRead(async () => (await aiClient()?.imageRoutes()) ?? [])
  const { options, disabled } = imageRouteOptions(data)
  const value = image ? optionOfRoute(image) : SAME
  // False while the routes are still being read, or if the chosen one is no longer offered. The
  // menu then gets an extra entry for it, labelled with its model or else its provider id, so that
  // the current value has a match.
  const isListed = value === SAME || options.some(({ id }) => id === value)
  return (
    <Part title={t('Pictures')} note={t('The pictures of the posts this member makes come from this model.')}>
      <Field label={t('Image model')}>
        <Select
          {...{ label: t('Image model'), variant: 'outlined', width: 220, value }}
          options={[
            { value: SAME, label: t('Same as the manager’s') },
            ...options.map(({ id, label }) => ({ value: id, label, disabled: disabled.includes(id) })),
            ...(isListed ? [] : [{ value, label: image!.model ?? image!.providerId }]),
          ]}
          onChange={(id) => onChange(id === SAME ? null : routeOfOption(id))}
        />
      </Field>
    </Part>
  )
}
