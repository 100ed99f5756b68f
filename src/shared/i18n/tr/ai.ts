import type { Catalogue } from '../runtime.ts'

/** Turkish for AI actions, credits and skills, and for what goes wrong with agents and model servers. */
export const ai: Catalogue = {
  'Your organization has turned off AI features.': 'Kuruluşun yapay zekâ özelliklerini kapattı.',
  'Your organization allows {credits} credits a month.': 'Kuruluşun ayda {credits} krediye izin veriyor.',
  '{used} of {allowance} credits used this month': 'Bu ay {allowance} krediden {used} kredi kullanıldı',
  'AI credits used': 'Kullanılan yapay zekâ kredisi',
  '{credits} credits remaining · Resets {date}': '{credits} kredi kaldı · {date} tarihinde yenilenir',
  Credits: 'Krediler',
  'Monthly credits': 'Aylık kredi',
  'Counted on this computer, whoever answers': 'Kim yanıtlarsa yanıtlasın bu bilgisayarda sayılır',
  'Stop at the limit': 'Sınırda dur',
  'What costs credits waits for the next month': 'Kredi harcayan işlemler sonraki ayı bekler',
  'Nothing is connected yet.': 'Henüz hiçbir şey bağlı değil.',
  'Connect an agent or a model server': 'Bir ajan veya model sunucusu bağla',
  Agent: 'Ajan',
  'Names layers and writes texts': 'Katmanları adlandırır, metin yazar',
  'Automatic ({name})': 'Otomatik ({name})',
  Automatic: 'Otomatik',
  Effort: 'Düşünme düzeyi',
  Minimal: 'En az',
  Low: 'Düşük',
  Medium: 'Orta',
  High: 'Yüksek',
  'Extra high': 'Çok yüksek',
  Max: 'En yüksek',
  'Antigravity stopped.': 'Antigravity durdu.',
  'Antigravity stopped ({status}).': 'Antigravity durdu ({status}).',
  'Antigravity wasn’t allowed to {actions} here.': 'Antigravity’nin burada şunlara izni yoktu: {actions}.',
  'Google’s agent with your Google AI plan — Gemini models and image generation.':
    'Google AI planınla Google’ın ajanı: Gemini modelleri ve görsel üretimi.',
  'Antigravity opens in Terminal: sign in with your Google account in the browser, then type /quit.':
    'Antigravity Terminal’de açılır: tarayıcıda Google hesabınla oturum aç, sonra /quit yaz.',
  'Antigravity opens in Terminal: type /logout, then /quit.':
    'Antigravity Terminal’de açılır: önce /logout, sonra /quit yaz.',
  "Cursor's agent failed.": 'Cursor’ın ajanı başarısız oldu.',
  '{agent} isn’t signed in on this computer ({why}). Sign in from Agent settings.':
    '{agent} bu bilgisayarda oturum açmamış ({why}). Ajan ayarlarından oturum aç.',
  "{agent} can't run AI actions.": '{agent} yapay zekâ işlemlerini çalıştıramaz.',
  'Text actions need a model provider, not a local model.':
    'Metin işlemleri için yerel bir model değil, bir model sağlayıcı gerekir.',
  "That AI provider isn't set up any more. Pick one in Settings › AI.":
    'Bu yapay zekâ sağlayıcı artık kurulu değil. Ayarlar › Yapay Zekâ’dan birini seç.',
  '{agent} has no model loaded.': '{agent} üzerinde yüklü model yok.',
  'No AI provider is connected. Pick one in Settings › AI, or set up an agent in Settings › Agents.':
    'Bağlı bir yapay zekâ sağlayıcı yok. Ayarlar › Yapay Zekâ’dan birini seç veya Ayarlar › Ajanlar’da bir ajan kur.',
  'The answer was cut off: the model’s context is too small for this chat.':
    'Yanıt yarıda kesildi: modelin bağlamı bu sohbet için çok küçük.',
  '{agent} can’t be reached at {address}. Is it running?':
    '{agent} şu adreste yanıt vermiyor: {address}. Çalışıyor mu?',
  'The server’s answer couldn’t be read.': 'Sunucunun yanıtı okunamadı.',
  'The answer had no end and was stopped.': 'Yanıtın sonu gelmedi; durduruldu.',
  'The model kept calling tools without answering; stopped.':
    'Model yanıt vermeden araç çağırmayı sürdürdü; durduruldu.',
  'This message is too long for {agent}.': 'Bu mesaj {agent} için çok uzun.',
  'Pick a model of {agent} first.': 'Önce {agent} için bir model seç.',
  'Asking {model} on {label}…': '{label} üzerindeki {model} modeline soruluyor…',
  'Add a name.': 'Bir ad ekle.',
  'Use lowercase letters, numbers and hyphens for the name (up to 64).':
    'Ad için küçük harf, rakam ve kısa çizgi kullan (en fazla 64).',
  'Add a description, so agents know when to use it.':
    'Ajanların ne zaman kullanacağını bilmesi için bir açıklama ekle.',
  'Keep the description under 1,024 characters.': 'Açıklamayı 1.024 karakterin altında tut.',
  'Add instructions.': 'Yönergeleri ekle.',
  'The instructions are too long (64 KB at most).': 'Yönergeler çok uzun (en fazla 64 KB).',
  'That skill was deleted.': 'Bu beceri silinmiş.',
  'A skill named “{name}” already exists.': '“{name}” adında bir beceri zaten var.',
}
