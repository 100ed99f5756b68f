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

  // the bar
  // elsewhere these name an eraser, a menu and an effect
  'image|Erase': 'Sil',
  'image|Edit': 'Düzenle',
  'image|Blur': 'Bulanıklaştır',
  'Image tools': 'Görsel araçları',
  'More image tools': 'Diğer görsel araçları',
  Isolate: 'Ayır',
  'Removing background…': 'Arka plan kaldırılıyor…',
  'Boosting resolution…': 'Çözünürlük artırılıyor…',
  'Erasing…': 'Siliniyor…',
  'Isolating…': 'Ayrılıyor…',
  'Blurring…': 'Bulanıklaştırılıyor…',
  'Expanding…': 'Genişletiliyor…',
  'Editing image…': 'Görsel düzenleniyor…',
  'Making an image…': 'Görsel oluşturuluyor…',
  'Vectorizing…': 'Vektöre dönüştürülüyor…',
  'Downloading {model}…': '{model} indiriliyor…',
  'Select an area': 'Alan seç',
  'Draw around what you want to change': 'Değiştirmek istediğin yerin çevresini çiz',
  'What should appear (optional)': 'Ne görünsün (isteğe bağlı)',
  'Too detailed to preview': 'Önizleme için fazla ayrıntılı',
  'The shapes are coarser than the image. Fewer colors can make them finer.':
    'Şekiller görselden daha kaba. Daha az renk onları inceltebilir.',
  Grays: 'Griler',
  Threshold: 'Eşik',
  'Black and white': 'Siyah beyaz',
  Grayscale: 'Gri tonlama',

  // the prompt
  'Edit with prompt': 'İstemle düzenle',
  Prompt: 'İstem',
  'Aspect ratio': 'En boy oranı',
  'Describe the image you want': 'İstediğin görseli anlat',
  'Describe your edit': 'Düzenlemeni anlat',
  'Add a reference image': 'Örnek görsel ekle',
  'Reference image': 'Örnek görsel',

  // a model's download
  'Download AI model?': 'Yapay zekâ modeli indirilsin mi?',
  '{use} runs on this computer with {model} ({license}). It downloads once ({size}) and is kept for next time. You can remove it in Settings › AI.':
    '{use} bu bilgisayarda {model} ile çalışır ({license}). Bir kez indirilir ({size}) ve sonrası için saklanır. Ayarlar › Yapay zekâ bölümünden kaldırabilirsin.',
  'Download ({size})': 'İndir ({size})',
  'Use {provider}': '{provider} kullan',

  // what can't be done
  'AI is turned off in Settings › AI.': 'Yapay zekâ, Ayarlar › Yapay zekâ bölümünde kapalı.',
  "You don't have any AI credits this month. They reset on {when}.":
    'Bu ay hiç yapay zekâ kredin yok. {when} tarihinde yenilenir.',
  "You've used all {n} AI credits for this month. They reset on {when}.":
    'Bu ayki {n} yapay zekâ kredinin tümünü kullandın. {when} tarihinde yenilenir.',
  "This image isn't available on this computer.": 'Bu görsel bu bilgisayarda yok.',
  "The new picture couldn't be added to the file.": 'Yeni görsel dosyaya eklenemedi.',
  'Local AI models run in the desktop app.': 'Yerel yapay zekâ modelleri masaüstü uygulamasında çalışır.',
  'AI images are made in the desktop app.': 'Yapay zekâ görselleri masaüstü uygulamasında oluşturulur.',
  "The model couldn't be downloaded.": 'Model indirilemedi.',
  'No picture came back.': 'Görsel gelmedi.',
  'No subject stands out in this image.': 'Bu görselde öne çıkan bir nesne yok.',
  'Select an area on the image first.': 'Önce görselde bir alan seç.',
  "Isolate doesn't work on instances. Detach the instance first.":
    'Ayırma, örneklerde çalışmaz. Önce örneğin bağını kes.',
  "Expand doesn't work on instances. Detach the instance first.":
    'Genişletme, örneklerde çalışmaz. Önce örneğin bağını kes.',
  "Expand doesn't work on images with transparent pixels.":
    'Genişletme, saydam pikselleri olan görsellerde çalışmaz.',
  '{name} (isolated)': '{name} (ayrılmış)',
  'This image already has as much detail as its layer can show.':
    'Bu görselde zaten katmanının gösterebileceği kadar ayrıntı var.',
  'Boost anyway': 'Yine de artır',
  'This image is too large to boost. Its sides can be up to {n} px.':
    'Bu görsel, çözünürlüğünü artırmak için çok büyük. Kenarları en çok {n} px olabilir.',
  'This image is too small to boost. Its sides need to be at least {n} px.':
    'Bu görsel, çözünürlüğünü artırmak için çok küçük. Kenarları en az {n} px olmalı.',
  'You can only run AI on {count} images at a time.':
    'Yapay zekâyı aynı anda en çok {count} görselde çalıştırabilirsin.',
  'This layer is too large to vectorize.': 'Bu katman vektöre dönüştürmek için çok büyük.',
  'This layer is too small to vectorize.': 'Bu katman vektöre dönüştürmek için çok küçük.',
  "This layer couldn't be read.": 'Bu katman okunamadı.',
  "This layer's image hasn't loaded yet.": 'Bu katmanın görseli henüz yüklenmedi.',
  "Finish what you're doing on the canvas first, then try again.":
    'Önce tuvalde yaptığını bitir, sonra yeniden dene.',
  "This layer can't be vectorized.": 'Bu katman vektöre dönüştürülemiyor.',
  "This layer can't be changed (status {status}).": 'Bu katman değiştirilemiyor (durum {status}).',
  "This layer can't take the picture (status {status}).": 'Bu katman görseli alamıyor (durum {status}).',
  "The new layer couldn't be added (status {status}).": 'Yeni katman eklenemedi (durum {status}).',
  "This layer isn't there any more.": 'Bu katman artık yok.',
  'This layer shows another picture by now.': 'Bu katman artık başka bir görsel gösteriyor.',
  'This layer has no parent.': 'Bu katmanın üst katmanı yok.',

  // providers
  'Install the Gemini CLI': 'Gemini CLI’yi yükle',
  'Install the nanobanana extension: {command}': 'nanobanana eklentisini yükle: {command}',
  'Add a Gemini API key in Settings › AI': 'Ayarlar › Yapay zekâ bölümüne bir Gemini API anahtarı ekle',
  'Add an OpenAI API key in Settings › AI': 'Ayarlar › Yapay zekâ bölümüne bir OpenAI API anahtarı ekle',
  'Set up Antigravity in Settings › Agents': 'Antigravity’yi Ayarlar › Ajanlar bölümünden kur',
  'The Gemini key was refused. Check it in Settings › AI.':
    'Gemini anahtarı reddedildi. Ayarlar › Yapay zekâ bölümünden denetle.',
  'The OpenAI key was refused. Check it in Settings › AI.':
    'OpenAI anahtarı reddedildi. Ayarlar › Yapay zekâ bölümünden denetle.',
  'Add your OpenAI API key in Settings › AI.': 'OpenAI API anahtarını Ayarlar › Yapay zekâ bölümüne ekle.',
  'Add your Gemini API key in Settings › AI.': 'Gemini API anahtarını Ayarlar › Yapay zekâ bölümüne ekle.',
  "Antigravity isn't installed on this computer. Set it up in Settings › Agents, or pick another image provider in Settings › AI.":
    'Antigravity bu bilgisayarda yüklü değil. Ayarlar › Ajanlar bölümünden kur ya da Ayarlar › Yapay zekâ bölümünden başka bir görsel sağlayıcısı seç.',
  "The Gemini CLI isn't installed on this computer. Install it with its nanobanana extension, or pick another image provider in Settings › AI.":
    'Gemini CLI bu bilgisayarda yüklü değil. nanobanana eklentisiyle birlikte yükle ya da Ayarlar › Yapay zekâ bölümünden başka bir görsel sağlayıcısı seç.',
  'The nanobanana extension needs a Gemini API key. Add one in Settings › AI, or set it with “gemini extensions config nanobanana”.':
    'nanobanana eklentisine bir Gemini API anahtarı gerek. Ayarlar › Yapay zekâ bölümüne ekle ya da “gemini extensions config nanobanana” ile belirle.',
  'Your Gemini API credits have run out. Add credits in Google AI Studio, or pick another image provider.':
    'Gemini API kredin bitti. Google AI Studio’da kredi ekle ya da başka bir görsel sağlayıcısı seç.',
  'Gemini sent no picture.': 'Gemini görsel göndermedi.',
  'OpenAI sent no picture.': 'OpenAI görsel göndermedi.',
  "The Gemini CLI didn't make a picture.": 'Gemini CLI görsel oluşturmadı.',
  "Antigravity didn't make a picture.": 'Antigravity görsel oluşturmadı.',

  // settings
  'AI features': 'Yapay zekâ özellikleri',
  'AI features run in the desktop app.': 'Yapay zekâ özellikleri masaüstü uygulamasında çalışır.',
  'Chats and AI actions send nothing while off. Connected apps keep their access':
    'Kapalıyken sohbetler ve işlemler veri göndermez. Bağlı uygulamaların erişimi sürer',
  'Image model': 'Görsel modeli',
  'Makes and edits pictures': 'Görsel oluşturur ve düzenler',
  'Gemini API key': 'Gemini API anahtarı',
  'OpenAI API key': 'OpenAI API anahtarı',
  'Saved in your keychain': 'Anahtar zincirinde saklı',
  'Not set': 'Ayarlanmadı',
  'Paste a key': 'Bir anahtar yapıştır',
  'Remove key': 'Anahtarı kaldır',
  'Key saved': 'Anahtar saklandı',
  'Key removed': 'Anahtar kaldırıldı',
  'Couldn’t save the key': 'Anahtar saklanamadı',
  'Models on this computer': 'Bu bilgisayardaki modeller',
  Downloaded: 'İndirildi',
  'Not downloaded': 'İndirilmedi',
  'Download failed': 'İndirilemedi',
  'Downloading… {percent}%': 'İndiriliyor… %{percent}',
  'Couldn’t remove the model': 'Model kaldırılamadı',
  'Couldn’t download the model': 'Model indirilemedi',
  'Not available': 'Kullanılamıyor',
  'The best text and detail, for labelled products': 'En iyi yazı ve ayrıntı, etiketli ürünler için',
  'Quick and cheaper': 'Hızlı ve daha ucuz',
  'Quick, with a free API tier': 'Hızlı, ücretsiz API kademesiyle',
}
