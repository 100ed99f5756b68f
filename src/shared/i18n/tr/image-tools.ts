import type { Catalogue } from '../runtime.ts'

/** Turkish for the tools that change pictures, and for models on this computer. */
export const imageTools: Catalogue = {
  "{model} couldn't be downloaded. Check your connection and try again.":
    '{model} indirilemedi. Bağlantınızı denetleyip yeniden deneyin.',
  '{model} arrived damaged. Try again.': '{model} bozuk geldi. Yeniden deneyin.',
  "There isn't enough room on this disk for {model}.": 'Bu diskte {model} için yeterli yer yok.',
  "This model isn't available.": 'Bu model kullanılamıyor.',
  'Remove background, Isolate': 'Arka planı kaldır, Ayır',
  'Visual search': 'Görsel arama',
  'Text search': 'Metin arama',
}
