import type { Catalogue } from '../runtime.ts'

/** Turkish for what the store says about branches. */
export const branches: Catalogue = {
  'No review was requested': 'İnceleme istenmedi',
  'This branch was merged': 'Bu dal birleştirildi',
  'This branch is archived. Restore it first.': 'Bu dal arşivde. Önce geri yükleyin.',
  "A merged branch can't be restored. Duplicate it instead.":
    'Birleştirilmiş bir dal geri yüklenemez. Bunun yerine çoğaltın.',
  "This branch wasn't merged": 'Bu dal birleştirilmedi',
  "This merge can't be undone": 'Bu birleştirme geri alınamaz',
}
