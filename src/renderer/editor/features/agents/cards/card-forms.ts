import type { ComponentType } from 'react'
import type { BrandFormCard, CardAnswer, ProductFormCard } from '../../../../../shared/agents/chats.ts'

/** A registry of forms that other features provide for the manager's questions, for example to edit a brand. */

type FormCard = BrandFormCard | ProductFormCard
export type CardForm = ComponentType<{ card: FormCard; onAnswer: (answer: CardAnswer) => void }>

const formsByKind = new Map<FormCard['kind'], CardForm>()

export const provideCardForm = (kind: FormCard['kind'], form: CardForm): void =>
  void formsByKind.set(kind, form)
export const findCardForm = (kind: FormCard['kind']): CardForm | undefined => formsByKind.get(kind)
