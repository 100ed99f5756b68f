/*
 * Renders the small display components with fixed props, row by row: toasts, tooltips, loading
 * placeholders, avatars, badges, banners, keys, code and an empty state. It holds no state, and
 * most of its callbacks do nothing, since the samples only need to look complete. The exception is
 * the Show button, which raises a real toast through showToast instead of rendering one in place.
 */
import { formatShortcut } from '../../../shared/design/keys.ts'
import {
  Avatar,
  Badge,
  Banner,
  Button,
  CodeBlock,
  Divider,
  EmptyState,
  Kbd,
  KeyCap,
  Skeleton,
  Spinner,
  showToast,
  Toast,
  TooltipBubble,
  useT,
} from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

export function SmallComponentSamples() {
  const t = useT()
  // Serves both the static error toast and the toast raised by the Show button. Its action is
  // empty, so pressing it restores nothing here.
  const undo = { label: t('Undo'), onAction: () => {} }
  // The tone lists are marked "as const" so that each tone keeps its literal type; plain string
  // arrays would not fit a prop that takes fixed names. Tones and sizes double as React keys and
  // so must not repeat within a list. Badges include the tone "component", which the banner list
  // leaves out. A new tone has to be added by hand to each list that should show it.
  return (
    <>
      <SampleRow title="toasts">
        <Toast static message={t('Copied to clipboard')} />
        <Toast static kind="success" message={t('Library published')} count={2} />
        <Toast static kind="error" message={t('Something went wrong')} action={undo} onClose={() => {}} />
        <Toast static spinner progress={0.4} message={t('Exporting…')} />
        <Button onClick={() => showToast({ message: t('Layer deleted'), action: undo })}>{t('Show')}</Button>
      </SampleRow>
      <SampleRow title="tooltips">
        <TooltipBubble text={t('Move')} shortcut="V" />
        <TooltipBubble text={t('Duplicate')} shortcut={formatShortcut(['mod', 'd'])} badge={t('New')} />
      </SampleRow>
      <SampleRow title="spinner, skeleton">
        <Spinner />
        <Spinner size={24} />
        <Skeleton width={120} />
        <Skeleton width={32} height={32} radius="full" />
      </SampleRow>
      <SampleRow title="avatars">
        {[16, 24, 32, 48].map((size) => (
          <Avatar key={size} name="Deniz Yılmaz" size={size} />
        ))}
      </SampleRow>
      <SampleRow title="badges">
        {(['default', 'brand', 'success', 'warning', 'danger', 'component'] as const).map((tone) => (
          <Badge key={tone} tone={tone}>
            {t('New')}
          </Badge>
        ))}
      </SampleRow>
      <SampleRow title="banners">
        {(['default', 'brand', 'success', 'warning', 'danger'] as const).map((tone) => (
          <Banner
            key={tone}
            tone={tone}
            action={{ label: t('Undo'), onClick: () => {} }}
            onDismiss={() => {}}
          >
            {t('Something went wrong')}
          </Banner>
        ))}
      </SampleRow>
      <SampleRow title="keys">
        <KeyCap>⌘</KeyCap>
        <KeyCap lit>K</KeyCap>
        <KeyCap recording>?</KeyCap>
        <KeyCap size="small">Esc</KeyCap>
        <Kbd>{formatShortcut(['shift', 'mod', 'k'], true)}</Kbd>
      </SampleRow>
      <SampleRow title="code">
        <CodeBlock code={'width: 240px;\nheight: 24px;'} />
      </SampleRow>
      <SampleRow title="empty, rule">
        <EmptyState
          icon="24.library"
          title={t('No libraries')}
          body={t('Colors and styles from your libraries show here.')}
          action={{ label: t('Add'), onClick: () => {} }}
        />
        <Divider orientation="vertical" />
      </SampleRow>
    </>
  )
}
