import { AgentLogo, ICON_NAMES, Icon } from '../../design/index.ts'
import { Row } from '../Row.tsx'

const AGENTS = ['claude-code', 'codex', 'gemini', 'antigravity', 'cursor-agent']

export const Icons = () => (
  <>
    <Row title="agents">
      {AGENTS.map((id) => (
        <AgentLogo key={id} id={id} size={24} label={id} />
      ))}
    </Row>
    {(['24', '16'] as const).map((box) => (
      <Row key={box} title={`${box} px`}>
        <div className="gallery-icons">
          {ICON_NAMES.filter((name) => name.startsWith(`${box}.`)).map((name) => (
            <span key={name}>
              <Icon name={name} />
              {name.slice(3)}
            </span>
          ))}
        </div>
      </Row>
    ))}
  </>
)
