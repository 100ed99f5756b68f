import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { Select, useT } from '../../../design/index.ts'
import { useLoadedData } from '../../../load-and-run.ts'
import { getAiCalls } from '../../ai/client.ts'
import { imageModelOptions, optionIdOfRoute, parseOptionId } from '../../ai/image-routes.ts'
import { Field, Subsection } from '../rows.tsx'

/** Value of the menu entry for no model. It never equals the value of a model, because those all contain "|". */
const NONE = 'none'

interface ImageFieldProps {
  image: AiRoute | null
  /** Label of the menu entry for no model, such as "Ask in the chat". */
  none: string
  note: string
  onChange: (image: AiRoute | null) => void
}

/** Lets the user choose the model that generates images. */
export function ImageModelField({ image, none: noModelLabel, note, onChange }: ImageFieldProps) {
  const t = useT()
  const { data = [] } = useLoadedData(async () => (await getAiCalls()?.imageRoutes()) ?? [])
  const { options, disabled } = imageModelOptions(data)
  const value = image ? optionIdOfRoute(image) : NONE
  const isListed = value === NONE || options.some(({ id }) => id === value)
  return (
    <Subsection title={t('Pictures')} note={note}>
      <Field label={t('Image model')}>
        <Select
          label={t('Image model')}
          variant="outlined"
          width={220}
          value={value}
          options={[
            { value: NONE, label: noModelLabel },
            ...options.map(({ id, label }) => ({ value: id, label, disabled: disabled.includes(id) })),
            ...(isListed ? [] : [{ value, label: image!.model ?? image!.providerId }]),
          ]}
          onChange={(id) => onChange(id === NONE ? null : parseOptionId(id))}
        />
      </Field>
    </Subsection>
  )
}
