import type { Catalogue } from '../runtime.ts'

/** Turkish for the tools that change pictures, and for models on this computer. */
export const imageTools: Catalogue = {
  "{model} couldn't be downloaded. Check your connection and try again.":
    '{model} indirilemedi. Bağlantını denetleyip yeniden dene.',
  '{model} arrived damaged. Try again.': '{model} bozuk geldi. Yeniden dene.',
  "There isn't enough room on this disk for {model}.": 'Bu diskte {model} için yeterli yer yok.',
  "This model isn't available.": 'Bu model kullanılamıyor.',
  'Remove background, Isolate': 'Arka planı kaldır, Ayır',
  'Visual search': 'Görsel arama',
  'Text search': 'Metin arama',

  // how runs fail
  'Connect an AI provider in Settings › AI to use AI features.':
    'Yapay zekâ özelliklerini kullanmak için Ayarlar › Yapay zekâ bölümünden bir sağlayıcı bağla.',
  "You're signed out of your AI provider. Sign in and try again.":
    'Yapay zekâ sağlayıcındaki oturumun kapanmış. Oturum açıp yeniden dene.',
  'Too many requests right now. Try again in a moment.':
    'Şu anda çok fazla istek var. Birazdan yeniden dene.',
  "This request can't be completed. Try rephrasing it.":
    'Bu istek yerine getirilemiyor. Başka sözcüklerle dene.',
  'Something went wrong. Try again.': 'Bir şeyler ters gitti. Yeniden dene.',
  "Couldn't connect to your AI provider. Check your connection and try again.":
    'Yapay zekâ sağlayıcına bağlanılamadı. Bağlantını denetleyip yeniden dene.',
  'This is taking longer than expected. Try again.': 'Bu, beklenenden uzun sürüyor. Yeniden dene.',
  'Stopped.': 'Durduruldu.',
  'AI features are turned off. Turn them on in Settings › AI.':
    'Yapay zekâ özellikleri kapalı. Ayarlar › Yapay zekâ bölümünden açabilirsin.',
  "You've used all your AI credits for this month.": 'Bu ayki yapay zekâ kredinin tümünü kullandın.',
  'Your selection is too large. Try selecting fewer layers.':
    'Seçimin çok büyük. Daha az katman seçmeyi dene.',
  "This AI provider can't do this. Pick another one in Settings › AI.":
    'Bu yapay zekâ sağlayıcısı bunu yapamıyor. Ayarlar › Yapay zekâ bölümünden başka birini seç.',
  'Pick a model for your AI provider in Settings › AI.':
    'Ayarlar › Yapay zekâ bölümünde sağlayıcın için bir model seç.',
  'Select something first.': 'Önce bir şey seç.',
  'Some text layers use missing fonts. Replace the missing fonts to edit them.':
    'Bazı metin katmanlarının yazı tipleri eksik. Düzenlemek için eksik yazı tiplerini değiştir.',
  "Finish what you're doing on the canvas, then try again.": 'Tuvalde yaptığını bitir, sonra yeniden dene.',
  "The changes couldn't be applied.": 'Değişiklikler uygulanamadı.',
  "This computer's keychain isn't available: the key wasn't kept":
    'Bu bilgisayarın anahtar zincirine ulaşılamıyor: anahtar saklanmadı',
}
