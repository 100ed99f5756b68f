import type { Catalogue } from '../runtime.ts'

/** Turkish for agents: what they ask their owner, and what they are handed. */
export const agents: Catalogue = {
  'Agents in this file': 'Bu dosyadaki ajanlar',
  'move files to the trash': 'dosyaları çöp kutusuna taşımak',
  'restore this file to an earlier version': 'bu dosyayı önceki bir sürümüne döndürmek',
  'publish this file as a library': 'bu dosyayı kitaplık olarak yayımlamak',
  'share this file': 'bu dosyayı paylaşmak',
  'delete a comment': 'bir yorumu silmek',
  'post a comment that notifies people': 'kişilere bildirim gönderen bir yorum yazmak',
  'run a plugin': 'bir eklenti çalıştırmak',
  '{n} file: {names}': '{n} dosya: {names}',
  '{n} files: {names}': '{n} dosya: {names}',
  '{n} folder with everything in it: {names}': 'İçindeki her şeyle {n} klasör: {names}',
  '{n} folders with everything in them: {names}': 'İçlerindeki her şeyle {n} klasör: {names}',
  '(nothing given)': '(hiçbir şey belirtilmedi)',
  '(no description)': '(açıklama yok)',
  'add a skill that agents follow': 'ajanların izleyeceği bir beceri eklemek',
  'change a skill that agents follow': 'ajanların izlediği bir beceriyi değiştirmek',
  'replace a skill that agents follow': 'ajanların izlediği bir becerinin yerine yenisini koymak',
  'install a skill that agents follow': 'ajanların izleyeceği bir beceri yüklemek',
  'turn on a skill': 'bir beceriyi açmak',
  'turn off a skill': 'bir beceriyi kapatmak',
  'reset a skill': 'bir beceriyi ilk hâline döndürmek',
  'delete a skill': 'bir beceriyi silmek',
  'open a web page': 'bir web sayfasını açmak',
  'bring a web page’s design into this file': 'bir web sayfasının tasarımını bu dosyaya getirmek',
  'look for skills on GitHub': 'GitHub’da beceri aramak',
  'read a skill from the web': 'web’den bir beceri okumak',
  'see which repositories it may read': 'hangi depoları okuyabileceğini görmek',
  'list files of a repository': 'bir deponun dosyalarını listelemek',
  'read a file of a repository': 'bir deponun dosyasını okumak',
  'search a repository': 'bir depoda arama yapmak',
  'list files on this computer': 'bu bilgisayardaki dosyaları listelemek',
  'read a file on this computer': 'bu bilgisayardaki bir dosyayı okumak',
  'search files on this computer': 'bu bilgisayardaki dosyalarda arama yapmak',
  'see another app’s window': 'başka bir uygulamanın penceresini görmek',
  '“{name}” is larger than {mb} MB': '“{name}” {mb} MB’tan büyük',
  '“{name}” is empty': '“{name}” boş',
  '“{name}” isn’t a PDF, PNG, JPEG, WebP or GIF': '“{name}” PDF, PNG, JPEG, WebP veya GIF değil',
  '“{name}” couldn’t be read': '“{name}” okunamadı',
  'Up to {n} files a message': 'Bir mesaja en fazla {n} dosya eklenebilir',
  'Add files and photos': 'Dosya ve fotoğraf ekle',
  'Images and PDFs': 'Görseller ve PDF’ler',
  "The MCP server isn't running": 'MCP sunucusu çalışmıyor',
  "Connect {client} to this app's MCP server?": '{client} bu uygulamanın MCP sunucusuna bağlansın mı?',
  'This adds a “{server}” server ({url}, with its access token) to {path}. Nothing else in the file changes, and a copy of it is kept next to it. {client} can then read and edit the file you have open here.':
    'Bu işlem {path} dosyasına erişim anahtarıyla birlikte bir “{server}” sunucusu ({url}) ekler. Dosyada başka hiçbir şey değişmez ve yanında bir kopyası saklanır. Ardından {client} burada açık olan dosyayı okuyup düzenleyebilir.',
  "{agent} isn't installed on this computer.": '{agent} bu bilgisayarda kurulu değil.',
  'Starting {label}…': '{label} başlatılıyor…',
  "The agents' server isn't running": 'Ajan sunucusu çalışmıyor',
  'Pick an agent first (the model menu under the message box).':
    'Önce bir ajan seçin (mesaj kutusunun altındaki model menüsü).',
  "Claude Code couldn't connect to the design tools ({status}).":
    'Claude Code tasarım araçlarına bağlanamadı ({status}).',
  'Claude Code isn’t signed in on this computer. Sign in from Agent settings, then try again.':
    'Claude Code’da bu bilgisayarda oturum açılmamış. Ajan ayarlarından oturum açıp yeniden deneyin.',
  'Claude Code stopped ({reason}).': 'Claude Code durdu ({reason}).',
  "Couldn't read “{command}”": '“{command}” okunamadı',
  'Not a CLI agent': 'Komut satırı ajanı değil',
  'Looked for “{bin}” on PATH and in {dirs}': '“{bin}” PATH üzerinde ve şu klasörlerde arandı: {dirs}',
  "Couldn't open Terminal: {error}": 'Terminal açılamadı: {error}',
  'Waiting for sign-in in your browser…': 'Tarayıcınızda oturum açmanız bekleniyor…',
  "Couldn't read its sign-in": 'Oturum durumu okunamadı',
  "Couldn't install {agent}: {error}": '{agent} kurulamadı: {error}',
  "Couldn't install {agent}": '{agent} kurulamadı',
  'Unknown provider': 'Bilinmeyen sağlayıcı',
  'The server answers but has no models loaded': 'Sunucu yanıt veriyor ama yüklü modeli yok',
  'A base URL like {example}': '{example} gibi bir temel URL girin',
  'Unknown agent': 'Bilinmeyen ajan',
  'This server wants you to sign in.': 'Bu sunucu oturum açmanızı istiyor.',
  'No answer in {s} s.': '{s} sn içinde yanıt gelmedi.',
  'The answer is larger than {mb} MB.': 'Yanıt {mb} MB’tan büyük.',
  '{status}: the server wants a key (or this one isn’t valid)':
    '{status}: sunucu bir anahtar istiyor (ya da bu anahtar geçerli değil)',
  'The server leads elsewhere ({url}). Add that address instead.':
    'Sunucu başka bir yere yönlendiriyor ({url}). Onun yerine o adresi ekleyin.',
  'The server leads in a circle.': 'Sunucu döngüye giren bir yönlendirme yapıyor.',
  'The server didn’t answer.': 'Sunucu yanıt vermedi.',
  'No such connector.': 'Böyle bir bağlayıcı yok.',
  "The connector's sign-in isn't on a secure address ({url}).":
    'Bağlayıcının oturum açma adresi güvenli değil ({url}).',
  "The connector's sign-in is for another service ({url}).":
    'Bağlayıcının oturum açması başka bir hizmet için ({url}).',
  "The connector's sign-in server doesn't describe itself.":
    'Bağlayıcının oturum açma sunucusu kendini tanımlamıyor.',
  "The connector's sign-in doesn't support PKCE (S256).":
    'Bağlayıcının oturum açması PKCE’yi (S256) desteklemiyor.',
  'The sign-in took too long.': 'Oturum açma çok uzun sürdü.',
  'Not signed in': 'Oturum açılmadı',
  "This sign-in isn't the one Mirelo started.": 'Bu, Mirelo’nun başlattığı oturum açma değil.',
  'You’re signed in': 'Oturum açtınız',
  'You can close this tab and go back to Mirelo.': 'Bu sekmeyi kapatıp Mirelo’ya dönebilirsiniz.',
  'The sign-in was cancelled ({why}).': 'Oturum açma iptal edildi ({why}).',
  "The connector's server doesn't let apps register: it can't be signed in from Mirelo.":
    'Bağlayıcının sunucusu uygulamaların kaydolmasına izin vermiyor: Mirelo’dan oturum açılamaz.',
  "The connector's server didn't register Mirelo ({why}).":
    'Bağlayıcının sunucusu Mirelo’yu kaydetmedi ({why}).',
  "The connector's sign-in was refused ({why}).": 'Bağlayıcının oturum açması reddedildi ({why}).',
  'A connector needs a name.': 'Bağlayıcının bir adı olmalı.',
  'A server URL like {example}': '{example} gibi bir sunucu URL’si girin',
  'A server URL or a command.': 'Bir sunucu URL’si ya da komut girin.',
  'A command to start the server.': 'Sunucuyu başlatacak bir komut girin.',
  'Add a folder agents can read': 'Ajanların okuyabileceği bir klasör ekle',
  'Add folder': 'Klasör ekle',
  "That folder is too wide to grant: pick the project's own folder.":
    'Bu klasör izin vermek için fazla geniş: projenin kendi klasörünü seçin.',
  "That folder may hold secrets and can't be granted.":
    'Bu klasörde gizli bilgiler olabilir; izin verilemez.',
  'That doesn’t look like a GitHub token: those start with github_pat_.':
    'Bu bir GitHub belirtecine benzemiyor: belirteçler github_pat_ ile başlar.',
  'This build has no GitHub App for signing in: use a token.':
    'Bu sürümde oturum açmak için bir GitHub uygulaması yok: belirteç kullanın.',
  "GitHub didn't start the sign-in. Try again, or use a token.":
    'GitHub oturum açmayı başlatmadı. Yeniden deneyin ya da belirteç kullanın.',
  "GitHub didn't take the connection (the token is wrong, expired or revoked): connect again in Agent settings › Access › GitHub.":
    'GitHub bağlantıyı kabul etmedi (belirteç yanlış, süresi dolmuş ya da iptal edilmiş): Ajan ayarları › Erişim › GitHub’dan yeniden bağlanın.',
}
