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
  "A branch can't have branches of its own": 'Bir dalın kendi dalları olamaz',
  'The main file is in Trash. Restore it first.': 'Ana dosya Çöp kutusunda. Önce geri yükleyin.',
  'This preview is for another change. Review the changes again.':
    'Bu önizleme başka bir değişikliğe ait. Değişiklikleri yeniden inceleyin.',
  'The files changed since the preview. Review the changes again.':
    'Dosyalar önizlemeden bu yana değişti. Değişiklikleri yeniden inceleyin.',
  'Resolve every conflict first': 'Önce her çakışmayı çözün',
}
