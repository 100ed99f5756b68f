import { AgentLogo, ICON_NAMES, Icon } from '../../design/index.ts'
import { Cell, Comp } from '../context.tsx'

const TONES = ['icon', 'icon-secondary'] as const
const AGENTS = ['claude-code', 'codex', 'gemini', 'antigravity', 'cursor-agent']

export const IconsSection = () => (
  <>
    <h1>Icons ({ICON_NAMES.length})</h1>
    {TONES.map((tone) => (
      <Comp key={tone} name={`Icons in --vuzir-color-${tone}`}>
        <div className="gallery-icons" style={{ color: `var(--vuzir-color-${tone})` }}>
          {ICON_NAMES.map((name) => (
            <Cell key={name} id={`Icon/${name}/${tone}`} label={name}>
              <Icon name={name} />
            </Cell>
          ))}
        </div>
      </Comp>
    ))}
    <Comp name="Agent logos">
      <div className="gallery-icons">
        {AGENTS.map((id) => (
          <Cell key={id} id={`AgentLogo/${id}`}>
            <AgentLogo id={id} size={24} label={id} />
          </Cell>
        ))}
      </div>
    </Comp>
  </>
)
