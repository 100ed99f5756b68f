import type { Catalogue } from '../runtime.ts'

/** Turkish for the manager's posts: its tasks, and what came of them. */
export const studio: Catalogue = {
  'Frame: {name}': 'Çerçeve: {name}',
  'Picture: {name}': 'Resim: {name}',
  'Animate: {name}': 'Animasyon: {name}',
  'Review: {name}': 'İnceleme: {name}',
  'Relayout: {name}': 'Yeniden düzenleme: {name}',
  'Picture again: {name}': 'Yeniden resim: {name}',
  'Fix label: {name}': 'Etiketi düzeltme: {name}',
  'A {width} × {height} picture': '{width} × {height} boyutunda bir resim',
  'Made the picture again ({width} × {height})': 'Resim yeniden yapıldı ({width} × {height})',
  'Fixed the label ({width} × {height})': 'Etiket düzeltildi ({width} × {height})',
  '{n} post ready for review': '{n} gönderi incelemeye hazır',
  '{n} posts ready for review': '{n} gönderi incelemeye hazır',
  'Not ready: {missing}': 'Hazır olmayanlar: {missing}',
  '“{title}” was stopped': '“{title}” durduruldu',
  '“{title}” failed: {error}': '“{title}” başarısız oldu: {error}',
  '“{name}” isn’t there any more': '“{name}” artık yok',
  'A picture couldn’t go into its post: {name}: {reason}': 'Bir resim gönderisine konamadı: {name}: {reason}',
  'The post “{name}” isn’t on the board any more.': '“{name}” gönderisi artık panoda değil.',
  'The frame “{name}” isn’t on the canvas any more.': '“{name}” çerçevesi artık tuvalde değil.',
  'The brief of this picture isn’t in this chat any more.': 'Bu resmin isteği artık bu sohbette değil.',
  'The prompt is empty.': 'İstem boş.',
  "This task can't run again.": 'Bu görev yeniden çalıştırılamaz.',
  'Which image model should make the pictures?': 'Resimleri hangi görüntü modeli yapsın?',
}
