import type { Catalogue } from '../runtime.ts'

/** Turkish for people in a file. */
export const presence: Catalogue = {
  Anonymous: 'Anonim',
  '{name} is spotlighting': '{name} sunum yapıyor',
  'Following {name}': 'İzleniyor: {name}',
  'Making an image…': 'Görsel hazırlanıyor…',
  'Switching to {name}': 'Geçiliyor: {name}',
  '{n} follower': '{n} izleyici',
  '{n} followers': '{n} izleyici',
  'Waiting for followers': 'İzleyiciler bekleniyor',
  '{name} is asking you to spotlight': '{name} sunum yapmanı istiyor',
  'Changes can’t be saved: there are too many people in this file. They’re kept on this computer and saved when there’s room.':
    'Değişiklikler kaydedilemiyor: bu dosyada çok fazla kişi var. Bu bilgisayarda saklanıyor, yer açılınca kaydedilecek.',
  'Too many people are in this file. You’ll join it when there’s room.':
    'Bu dosyada çok fazla kişi var. Yer açılınca katılacaksın.',
  'Changes can’t be saved: someone revoked your access to this file. They’re kept in this copy, in your drafts.':
    'Değişiklikler kaydedilemiyor: bu dosyaya erişimin kaldırıldı. Taslaklarındaki bu kopyada saklanıyor.',
  'Someone revoked access to the file you had open. Ask the owner for access to open it again.':
    'Açık olan dosyaya erişimin kaldırıldı. Yeniden açmak için sahibinden erişim iste.',
  'Changes can’t be saved: the app is out of date. Update it to save them; they’re kept on this computer.':
    'Değişiklikler kaydedilemiyor: uygulama güncel değil. Kaydetmek için güncelle; bu bilgisayarda saklanıyor.',
  'The app is out of date for this file. Update it to keep working together.':
    'Uygulama bu dosya için güncel değil. Birlikte çalışmayı sürdürmek için güncelle.',
  'Changes can’t be saved: the service is out of date. They’re kept on this computer and saved once it’s updated.':
    'Değişiklikler kaydedilemiyor: hizmet güncel değil. Bu bilgisayarda saklanıyor, hizmet güncellenince kaydedilecek.',
  'The service is out of date for this app. You can work together once it’s updated.':
    'Hizmet bu uygulama için güncel değil. Güncellenince birlikte çalışabilirsiniz.',
  'Experiencing server issues. Your changes are kept and sent again.':
    'Sunucuda sorun var. Değişikliklerin saklanıyor ve yeniden gönderilecek.',
  'Experiencing server issues.': 'Sunucuda sorun var.',
  'Others changed the same things while you were offline. Yours are in the file now, theirs in its version history.':
    'Sen çevrimdışıyken başkaları da aynı şeyleri değiştirdi. Dosyada şimdi seninkiler var, onlarınki sürüm geçmişinde.',
  'You’ve been converted to a viewer with a hidden cursor: this file has reached {n} editors at a time. Your changes are kept and saved when you can edit again.':
    'İmleci gizli bir görüntüleyici oldun: bu dosyada aynı anda {n} düzenleyici sınırına ulaşıldı. Değişikliklerin saklanıyor, yeniden düzenleyebildiğinde kaydedilecek.',
  'You’ve been converted to a viewer with a hidden cursor: this file has reached {n} editors at a time.':
    'İmleci gizli bir görüntüleyici oldun: bu dosyada aynı anda {n} düzenleyici sınırına ulaşıldı.',
  'Your cursor has been hidden from other users: this file shows {n} cursors at most.':
    'İmlecin diğerlerinden gizlendi: bu dosya en çok {n} imleç gösterir.',
  'Your cursor is now visible to others as someone is observing you':
    'Biri seni izlediği için imlecin artık diğerlerine görünüyor',
  'Your cursor is now visible to others as users have left the file':
    'Dosyadan ayrılanlar olduğu için imlecin artık diğerlerine görünüyor',
  'Check your microphone permissions to start chatting.':
    'Konuşmaya başlamak için mikrofon izinlerini kontrol et.',
  Unmute: 'Sesi aç',
  Mute: 'Sessize al',
  'Audio conversation': 'Sesli görüşme',
  '{name} (muted)': '{name} (sessiz)',
  Leave: 'Ayrıl',
  'Request sent. You’ll be notified when an editor answers.':
    'İstek gönderildi. Bir düzenleyen yanıtladığında haber verilecek.',
  'Couldn’t ask to edit: {error}': 'Düzenleme izni istenemedi: {error}',
  'You can only view this file.': 'Bu dosyayı yalnızca görüntüleyebilirsin.',
  'You can only view and comment on this file.': 'Bu dosyayı yalnızca görüntüleyebilir ve yorumlayabilirsin.',
  'Any of this file’s editors can give you access': 'Bu dosyayı düzenleyen herkes sana izin verebilir',
  Requested: 'İstendi',
  'Ask to edit': 'Düzenleme izni iste',
  'Not now': 'Şimdi değil',
  Follow: 'İzle',
  'Spotlight me': 'Beni öne çıkar',
  'Dismiss request to spotlight from {name}': '{name} kişisinin öne çıkma isteğini kapat',
  'Reset zoom': 'Yakınlaştırmayı sıfırla',
  'Cursor chat': 'İmleç sohbeti',
  'Multiplayer cursors': 'Diğer kişilerin imleçleri',
  'Say something': 'Bir şey söyle',
  'Stop spotlight': 'Öne çıkarmayı durdur',
  'Leave conversation': 'Görüşmeden ayrıl',
  'Start conversation': 'Görüşme başlat',
  'Stop following': 'İzlemeyi bırak',
  'Ask to spotlight': 'Öne çıkmasını iste',
  'Stop following {name}': '{name} kişisini izlemeyi bırak',
  'Follow {name}': '{name} kişisini izle',
  'People in this file': 'Bu dosyadaki kişiler',
  'Your organization’s rules keep this file closed for now. Your copy stays on this computer.':
    'Kuruluşunun kuralları bu dosyayı şimdilik kapalı tutuyor. Kopyan bu bilgisayarda kalır.',
  '{name} asked to edit this file': '{name} bu dosyayı düzenlemek istiyor',
  Someone: 'Biri',
  Review: 'İncele',
  'You can now edit this file': 'Artık bu dosyayı düzenleyebilirsin',
  'Your request to edit wasn’t approved': 'Düzenleme isteğin onaylanmadı',
  'Audio conversations are turned off for this file': 'Bu dosyada sesli görüşmeler kapatıldı',
  Stop: 'Durdur',
  'Your copy of “{name}”. The shared file doesn’t get what you change here.':
    '“{name}” dosyasının senin kopyan. Burada değiştirdiklerin paylaşılan dosyaya geçmez.',
  'Open shared file': 'Paylaşılan dosyayı aç',
  'Sign up': 'Kaydol',
  '{n} person asks to edit': '{n} kişi düzenleme izni istiyor',
  '{n} people ask to edit': '{n} kişi düzenleme izni istiyor',
}
