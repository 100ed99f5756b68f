import type { Catalogue } from '../runtime.ts'

/** Turkish for prototypes: triggers, actions, animations, devices. */
export const prototype: Catalogue = {
  // triggers
  'On click': 'Tıklayınca',
  'On double click': 'Çift tıklayınca',
  'On drag': 'Sürükleyince',
  'While hovering': 'Üzerindeyken',
  'While pressing': 'Basılıyken',
  'On key press': 'Tuşa basınca',
  'Mouse enter': 'Fare girince',
  'Mouse leave': 'Fare çıkınca',
  'Mouse down': 'Fare tuşu inince',
  'Mouse up': 'Fare tuşu kalkınca',
  'After delay': 'Gecikmeden sonra',
  'When video hits': 'Video şu ana gelince',
  'When video ends': 'Video bitince',
  Click: 'Tıklama',
  'Double click': 'Çift tıklama',
  Drag: 'Sürükleme',
  Hover: 'Üzerine gelme',
  Press: 'Basma',
  Delay: 'Gecikme',
  Key: 'Tuş',
  'Key ({key})': 'Tuş ({key})',
  'Video ends': 'Video biter',
  'Video hits {time}': 'Video {time} anında',

  // actions
  'Navigate to': 'Şuraya git',
  'Change to': 'Şuna dönüştür',
  'Scroll to': 'Şuraya kaydır',
  'Set variable': 'Değişken ayarla',
  'Set variable mode': 'Değişken modunu ayarla',
  Conditional: 'Koşul',
  'Open overlay': 'Katman penceresi aç',
  'Swap overlay': 'Katman penceresini değiştir',
  'Close overlay': 'Katman penceresini kapat',
  'Play/Pause animation': 'Animasyonu oynat/duraklat',
  'Set playhead': 'Oynatma konumunu ayarla',

  // videos
  'Play/Pause video': 'Videoyu oynat/duraklat',
  'Mute/Unmute video': 'Video sesini kapat/aç',
  'Set video to time': 'Videoda bir ana git',
  'Jump in video': 'Videoda atla',
  'Play video': 'Videoyu oynat',
  'Pause video': 'Videoyu duraklat',
  'Play or pause video': 'Videoyu oynat veya duraklat',
  'Mute video': 'Video sesini kapat',
  'Unmute video': 'Video sesini aç',
  'Mute or unmute video': 'Video sesini kapat veya aç',
  'Jump forward': 'İleri atla',
  'Jump back': 'Geri atla',
  'Set to {time}': '{time} anına git',

  // animations
  Instant: 'Anında',
  Dissolve: 'Çözülme',
  'Smart animate': 'Akıllı animasyon',
  'Move in': 'İçeri taşı',
  'Move out': 'Dışarı taşı',
  Push: 'İt',
  'Slide in': 'İçeri kaydır',
  'Slide out': 'Dışarı kaydır',

  // devices
  Phone: 'Telefon',
  Tablet: 'Tablet',
  Watch: 'Saat',
}
