import type { Catalogue } from '../runtime.ts'

/** Turkish for the pages on which people connect agents, servers and skills. */
export const agentSettings: Catalogue = {
  Agents: 'Ajanlar',
  'Agents run in the desktop app.': 'Ajanlar masaüstü uygulamasında çalışır.',
  'Agent settings': 'Ajan ayarları',
  'Connected agents show up in the chat’s agent menu.': 'Bağlı ajanlar sohbetin ajan menüsünde görünür.',
  'Look again': 'Yeniden bak',
  'On this computer': 'Bu bilgisayarda',
  'Looking for agents…': 'Ajanlar aranıyor…',
  Servers: 'Sunucular',
  'No models loaded': 'Yüklü model yok',
  'Not running': 'Çalışmıyor',
  'Key refused': 'Anahtar reddedildi',
  'For another key, remove this server and add it again.':
    'Başka bir anahtar için bu sunucuyu kaldırıp yeniden ekle.',
  'No list of models there. Most servers want an address that ends in /v1.':
    'Orada model listesi yok. Çoğu sunucu /v1 ile biten bir adres ister.',
  'Signing in…': 'Oturum açılıyor…',
  'Sign in needed': 'Oturum açmak gerekiyor',
  'Not installed': 'Yüklü değil',
  'Not connected': 'Bağlı değil',
  'Add a server': 'Sunucu ekle',
  'Add server': 'Sunucu ekle',
  'Base URL': 'Temel URL',
  'API key (optional)': 'API anahtarı (isteğe bağlı)',
  'Any server with an OpenAI-compatible chat API (/v1/chat/completions) — vLLM, llama.cpp, a hosted service. The key is kept in your keychain.':
    'OpenAI uyumlu sohbet API’si (/v1/chat/completions) olan her sunucu: vLLM, llama.cpp veya barındırılan bir hizmet. Anahtar, anahtar zincirinde saklanır.',
  Program: 'Program',
  Address: 'Adres',
  Plan: 'Plan',
  'Open the sign-in page': 'Oturum açma sayfasını aç',
  'Get {name}': '{name} edin',
  'Use in new chats': 'Yeni sohbetlerde kullan',
  'New chats begin with this agent.': 'Yeni sohbetler bu ajanla başlar.',
  'Chats need a model with a context of about 64,000 tokens: the design tools alone fill a good part of a smaller one.':
    'Sohbetler için yaklaşık 64.000 belirteçlik bağlamı olan bir model gerekir: daha küçüğünün büyük bölümünü tasarım araçları tek başına doldurur.',
  Failed: 'Başarısız',
  Ready: 'Hazır',
  '{n} model': '{n} model',
  '{n} models': '{n} model',
  "Couldn't install {name}": '{name} yüklenemedi',
  'Opened {name}’s download page': '{name} indirme sayfası açıldı',
  '{name} installed': '{name} yüklendi',
  Install: 'Yükle',
  'Install {name}?': '{name} yüklensin mi?',
  'This runs the maker’s own installer on your computer:':
    'Bu, üreticinin kendi yükleyicisini bilgisayarında çalıştırır:',
  'Learn more about {name}': '{name} hakkında daha fazla bilgi',
  'This agent isn’t listed any more.': 'Bu ajan artık listede değil.',
  'Sign in': 'Oturum aç',
  'Sign out': 'Oturumu kapat',

  Skill: 'Beceri',
  Skills: 'Beceriler',
  'Reading skills…': 'Beceriler okunuyor…',
  'Default · edited': 'Varsayılan · düzenlendi',
  'Add skill': 'Beceri ekle',
  'This skill isn’t listed any more.': 'Bu beceri artık listede değil.',
  '“{name}” is a built-in skill’s name. Choose another.':
    '“{name}” yerleşik bir becerinin adı. Başka bir ad seç.',
  'Agents may use it': 'Ajanlar kullanabilir',
  'When agents should use it': 'Ajanların onu ne zaman kullanacağı',
  Instructions: 'Yönergeler',
  'Agents fetch a skill when it fits their task. Type “/” and its name in a message to run it yourself.':
    'Ajanlar, görevlerine uyan beceriyi kendileri alır. Kendin çalıştırmak için mesaja “/” ve adını yaz.',

  Connector: 'Bağlayıcı',
  Connectors: 'Bağlayıcılar',
  'Add connector': 'Bağlayıcı ekle',
  Connection: 'Bağlantı',
  'Server URL': 'Sunucu URL’si',
  'Command on this computer': 'Bu bilgisayardaki komut',
  Command: 'Komut',
  'A server you sign in to (Notion, Linear, Asana) needs no key: add it, then Sign in on its page.':
    'Oturum açtığın bir sunucu (Notion, Linear, Asana) için anahtar gerekmez: ekle, sonra sayfasında oturum aç.',
  'An MCP server your agents can use in chats where you turn it on. Agents reach it through this app: each tool asks before it runs unless you allow it. Keys are kept in your keychain.':
    'Ajanlarının, açtığın sohbetlerde kullanabileceği bir MCP sunucusu. Ajanlar ona bu uygulama üzerinden ulaşır: sen izin vermedikçe her araç çalışmadan önce sorar. Anahtarlar, anahtar zincirinde saklanır.',
  'This connector isn’t listed any more.': 'Bu bağlayıcı artık listede değil.',
  'Chats may use it': 'Sohbetler kullanabilir',
  '“Always allow” lets agents use a tool without asking, whatever they send with it.':
    '“Her zaman izin ver”, ne gönderirlerse göndersinler ajanların aracı sormadan kullanmasına izin verir.',
  'Ask each time': 'Her seferinde sor',
  'Always allow': 'Her zaman izin ver',
  'Doesn’t answer': 'Yanıt vermiyor',
  'Not tried yet': 'Henüz denenmedi',

  'Connect other apps': 'Diğer uygulamaları bağla',
  'MCP server': 'MCP sunucusu',
  '{n} connection': '{n} bağlantı',
  '{n} connections': '{n} bağlantı',
  Connections: 'Bağlantılar',
  'Copy URL': 'URL’yi kopyala',
  App: 'Uygulama',
  Config: 'Yapılandırma',
  'Apps on this computer that have its token can read and edit the file in front. Connect them from the list.':
    'Bu bilgisayarda erişim anahtarına sahip uygulamalar öndeki dosyayı okuyup düzenleyebilir. Onları listeden bağla.',
  'Connected {name} (the old config was kept as a backup). Restart it if it was open.':
    '{name} bağlandı (eski yapılandırma yedek olarak saklandı). Açıksa yeniden başlat.',
  'Connected {name}. Restart it if it was open.': '{name} bağlandı. Açıksa yeniden başlat.',
  'Copied — paste it into {path}': 'Kopyalandı: {path} dosyasına yapıştır',
  'Connect to {name}': '{name} uygulamasına bağla',
  'Copy config': 'Yapılandırmayı kopyala',
  'Connect again': 'Yeniden bağla',
  'This app’s address and access token stand in {name}’s config. Whoever reads them there, or listens at that address while Mirelo is closed, gets in. Connect again to end that token.':
    'Bu uygulamanın adresi ve erişim anahtarı {name} yapılandırmasında duruyor. Onları orada okuyan ya da Mirelo kapalıyken o adreste dinleyen içeri girebilir. O anahtarı geçersiz kılmak için yeniden bağla.',
  'Connect adds this app’s MCP server to {name}’s config, so {name} can read and edit the file in front. Restart {name} after connecting.':
    'Bağla, bu uygulamanın MCP sunucusunu {name} yapılandırmasına ekler; böylece {name} öndeki dosyayı okuyup düzenleyebilir. Bağladıktan sonra {name} uygulamasını yeniden başlat.',

  Studio: 'Stüdyo',
  Manager: 'Yönetici',
  Team: 'Ekip',
  Role: 'Rol',
  Pictures: 'Görseller',
  Tools: 'Araçlar',
  'Chats talk with it': 'Sohbetler onunla konuşur',
  'General work': 'Genel işler',
  'Tasks at once': 'Aynı anda görev',
  'An agent of its own': 'Kendi ajanı',
  'A team has at most {n} members.': 'Bir ekipte en fazla {n} üye olabilir.',
  '{label} model': '{label} modeli',
  '{label} effort': '{label} düşünme düzeyi',
  'New team member': 'Yeni ekip üyesi',
  'Team member': 'Ekip üyesi',
  'No team members yet.': 'Henüz ekip üyesi yok.',
  'This member isn’t in the team any more.': 'Bu üye artık ekipte değil.',
  'Agents with one job each. The manager gives every task to the member whose role fits it; type @ and a member’s name in a message to ask one directly.':
    'Her biri tek bir işten sorumlu ajanlar. Yönetici her görevi rolü uyan üyeye verir; birine doğrudan sormak için mesaja @ ve adını yaz.',
  'The pictures of the posts this member makes come from this model.':
    'Bu üyenin yaptığı gönderilerin görselleri bu modelden gelir.',
  'Same as the manager’s': 'Yöneticininkiyle aynı',
  'Ask in the chat': 'Sohbette sor',
  'Members without a model of their own make their pictures with this one.':
    'Kendi modeli olmayan üyeler görsellerini bununla yapar.',
  'Who may be given work': 'Kimlere iş verilebilir',
  'Nobody chosen means everybody.': 'Kimse seçilmezse herkese.',

  Access: 'Erişim',
  'Access log': 'Erişim günlüğü',
  'Access works in the desktop app.': 'Erişim masaüstü uygulamasında çalışır.',
  'Nothing yet. Each time an agent reaches outside the file, it is listed here.':
    'Henüz bir şey yok. Bir ajan dosyanın dışına her ulaştığında burada listelenir.',
  'Clear log': 'Günlüğü temizle',
  '{name} access': '{name} erişimi',
  Permission: 'İzin',
  'Web pages': 'Web sayfaları',
  'Other apps’ windows': 'Diğer uygulamaların pencereleri',
  'Agents open pages of the web, look at them and bring their designs into your file. They see what anybody sees: they aren’t signed in anywhere.':
    'Ajanlar web sayfalarını açar, onlara bakar ve tasarımlarını dosyanıza getirir. Herkesin gördüğünü görürler: hiçbir yerde oturum açmazlar.',
  'Agents read code in the repositories you pick, so that designs fit what is built. They can’t write.':
    'Tasarımlar yapılanla uyuşsun diye ajanlar seçtiğin depolardaki kodu okur. Yazamazlar.',
  'Agents read files in the folders you pick. Places that may hold secrets, such as keys and passwords, stay closed.':
    'Ajanlar seçtiğin klasörlerdeki dosyaları okur. Anahtar ve parola gibi gizli bilgiler barındırabilecek yerler kapalı kalır.',
  'Agents see a picture of one window of another app, once you have picked it.':
    'Ajanlar, sen seçtikten sonra başka bir uygulamanın tek bir penceresinin görüntüsünü görür.',
  Allowed: 'İzin verildi',
  Refused: 'Reddedildi',
  'You said no': 'Hayır dedin',
  'Your organization turned this off for its members.': 'Kuruluşun bunu üyeleri için kapattı.',
  'Ask each time shows a card in the chat before each use; Always allow lets agents use it without asking. Every use is in the access log.':
    '“Her seferinde sor”, her kullanımdan önce sohbette bir kart gösterir; “Her zaman izin ver”, ajanların sormadan kullanmasına izin verir. Her kullanım erişim günlüğünde yer alır.',
  'Allowed local addresses': 'İzin verilen yerel adresler',
  'This computer goes online through a proxy: agents can also open sites inside your company whose names only the proxy can look up.':
    'Bu bilgisayar internete bir vekil sunucu üzerinden bağlanıyor: ajanlar, şirketinin içindeki, adını yalnızca vekil sunucunun çözebildiği siteleri de açabilir.',
  'Agents can’t open local or private addresses — this computer, your network, cloud metadata. Add one here to let them, such as your dev server ({example}).':
    'Ajanlar yerel veya özel adresleri (bu bilgisayar, ağın, bulut üst verileri) açamaz. İzin vermek için buraya bir adres ekle, örneğin geliştirme sunucun ({example}).',
  'Connected as {login}': '{login} olarak bağlı',
  'Connect again: your system’s key store no longer opens the token':
    'Yeniden bağlan: sisteminin anahtar deposu belirteci artık açmıyor',
  'Connect with GitHub': 'GitHub ile bağlan',
  'Enter this code on GitHub:': 'Bu kodu GitHub’da gir:',
  'Copy code and open GitHub': 'Kodu kopyala ve GitHub’ı aç',
  'GitHub sign-in was cancelled.': 'GitHub oturum açma işlemi iptal edildi.',
  'The code expired. Try again.': 'Kodun süresi doldu. Yeniden dene.',
  'Create a token on GitHub': 'GitHub’da belirteç oluştur',
  'Use a fine-grained token, read-only: Repository access — the repositories you want; Permissions — Contents: Read-only and Metadata: Read-only.':
    'Salt okunur, ayrıntılı yetkili bir belirteç kullan. Repository access: istediğin depolar; Permissions: Contents “Read-only” ve Metadata “Read-only”.',
  'Or use a fine-grained token, read-only: Repository access — the repositories you want; Permissions — Contents: Read-only and Metadata: Read-only.':
    'Ya da salt okunur, ayrıntılı yetkili bir belirteç kullan. Repository access: istediğin depolar; Permissions: Contents “Read-only” ve Metadata “Read-only”.',
  'Repositories agents can read': 'Ajanların okuyabildiği depolar',
  "No repositories yet: agents can't read any.": 'Henüz depo yok: ajanlar hiçbirini okuyamaz.',
  Private: 'Özel',
  Repository: 'Depo',
  'Add a public repository by name:': 'Herkese açık bir depoyu adıyla ekle:',
  'Folders agents can read': 'Ajanların okuyabildiği klasörler',
  "No folders yet: agents can't read any file.": 'Henüz klasör yok: ajanlar hiçbir dosyayı okuyamaz.',
  'Add folder…': 'Klasör ekle…',
  'Read-only. Pick a project’s folder, not your whole home folder.':
    'Salt okunur. Tüm ana klasörünü değil, bir projenin klasörünü seç.',
  'Screen Recording': 'Ekran Kaydı',
  'Not allowed yet': 'Henüz izin verilmedi',
  'Not needed on this computer': 'Bu bilgisayarda gerekmiyor',
  'macOS asks before an app can see other windows. Allow Mirelo in System Settings › Privacy & Security › Screen & System Audio Recording, then quit and reopen Mirelo.':
    'macOS, bir uygulama diğer pencereleri görmeden önce sorar. Sistem Ayarları › Gizlilik ve Güvenlik › Ekran ve Sistem Sesi Kaydı bölümünde Mirelo’ya izin ver, ardından Mirelo’dan çıkıp yeniden aç.',
  'Open System Settings': 'Sistem Ayarları’nı Aç',
  'You pick the window in the chat each time an agent asks. With Always allow it may see that one again in the same chat, and no other.':
    'Bir ajan her sorduğunda pencereyi sohbette sen seçersin. “Her zaman izin ver” ile aynı sohbette yalnızca o pencereyi yeniden görebilir.',
  'Post Designer': 'Gönderi Tasarımcısı',
  "Designs static social media posts, stories and carousels on the canvas from the brand's colours, fonts, logo and product pictures.":
    'Markanın renkleri, yazı tipleri, logosu ve ürün görselleriyle tuvalde durağan sosyal medya gönderileri, hikâyeler ve karuseller tasarlar.',
  'Reels Maker': 'Reels Yapımcısı',
  'Turns posts into Reels and animated stories: motion, timing, sound and the MP4 export.':
    'Gönderileri Reels videolarına ve hareketli hikâyelere dönüştürür: hareket, zamanlama, ses ve MP4 olarak dışa aktarma.',
  Copywriter: 'Metin Yazarı',
  "Writes and fixes captions, hashtags, alt text and the texts on posts, in Turkish or English, within each platform's limits.":
    'Açıklamaları, etiketleri, alternatif metinleri ve gönderilerin üzerindeki yazıları Türkçe veya İngilizce olarak, her platformun sınırları içinde yazar ve düzeltir.',
  Reviewer: 'Denetmen',
  'Checks finished posts against the brief and the brand — typos, contrast, safe areas, the logo, platform limits — fixes small things and comments on the rest.':
    'Biten gönderileri isteğe ve markaya göre denetler (yazım hataları, kontrast, güvenli alanlar, logo, platform sınırları); küçük şeyleri düzeltir, kalanına yorum yazar.',
}
