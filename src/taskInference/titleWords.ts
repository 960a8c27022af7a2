/** What applications write into their titles beside a document's name, in the languages that most people use them in. */

/** They stand behind the name and come and go: "Offer — Edited", "Offer - Saved to this PC", "… gespeichert". */
export const STATE_WORDS: ReadonlySet<string> = new Set(
  `edited modified saved saving unsaved autosaved recovered autorecovered repaired locked
  bearbeitet geändert gespeichert schreibgeschützt wiederhergestellt gesperrt
  modifié enregistré enregistrement récupéré verrouillé editado modificado guardado guardando recuperado
  modificato salvato salvataggio recuperato salvo salvando bewerkt gewijzigd opgeslagen opslaan
  redigerad ändrad sparat sparad sparar redigeret ændret gemt gemmer redigert endret lagret lagrer
  muokattu tallennettu edytowany edytowano zmieniony zapisano zapisywanie upraveno uloženo szerkesztve mentve
  изменено изменен сохранено сохранение змінено збережено düzenlendi kaydedildi
  編集済み 変更済み 保存済み 已编辑 已修改 已保存 已編輯 已儲存 편집됨 수정됨 저장됨`.split(/\s+/),
);

const anyOf = (words: string) =>
  `(?:${words
    .trim()
    .split(/\s*\|\s*/)
    .join('|')})`;

const UNTITLED = anyOf(`
  untitled | unbenannt | ohne titel | sans titre | sans nom | sin título | senza titolo | senza nome | sem título |
  naamloos | zonder titel | namnlös | uden titel | uden navn | uten tittel | uten navn | nimetön | bez nazwy |
  bez tytułu | bez názvu | névtelen | adsız | başlıksız | без имени | без названия | без назви |
  名称未設定 | 無題 | 未命名 | 제목 없음 | 무제 |
  new page | new tab | neue seite | neuer tab | nouvelle page | nouvel onglet | nueva página | nueva pestaña`);

/** Always with a number: "Chapter3" and "Budget26" are names that somebody gave. */
const NUMBERED = anyOf(`
  document | dokument | documento | dokumentum | asiakirja | belge | документ | 文書 ? | 文档 | 文件 | 문서 |
  book | workbook | mappe | arbeitsmappe | classeur | libro | cartel | pasta | livro | map | bok | arbetsbok |
  työkirja | zeszyt | sešit | munkafüzet | kitap | книга | 工作簿 | 活頁簿 | 통합 문서 |
  presentation | präsentation | présentation | presentación | presentazione | apresentação | presentatie |
  præsentation | presentasjon | esitys | prezentacja | prezentace | bemutató | sunu | презентация |
  プレゼンテーション | 演示文稿 | 簡報 | 프레젠테이션 |
  drawing | zeichnung | dessin | dibujo | disegno | desenho | tekening | ritning | tegning | rysunek`);

/** Behind the name, also in brackets: "Offer (Protected View)". */
export const VIEW_STATE = anyOf(`
  protected view | compatibility mode | read-only | geschützte ansicht | kompatibilitätsmodus | schreibgeschützt |
  mode protégé | affichage protégé | mode de compatibilité | lecture seule |
  vista protegida | modo de compatibilidad | solo lectura | sólo lectura |
  visualizzazione protetta | modalità compatibilità | sola lettura |
  modo protegido | modo de exibição protegido | modo de compatibilidade | somente leitura | só de leitura |
  beveiligde weergave | compatibiliteitsmodus | alleen-lezen | skyddad vy | kompatibilitetsläge | skrivskyddad |
  beskyttet visning | kompatibilitetstilstand | kompatibilitetsmodus | skrivebeskyttet |
  suojattu näkymä | yhteensopivuustila | vain luku | widok chroniony | tryb zgodności | tylko do odczytu |
  chráněné zobrazení | režim kompatibility | jen pro čtení | védett nézet | kompatibilis üzemmód | írásvédett |
  korumalı görünüm | uyumluluk modu | salt okunur | защищенный просмотр | режим ограниченной функциональности |
  только чтение | 保護ビュー | 互換モード | 読み取り専用 | 受保护的视图 | 兼容模式 | 只读 | 受保護的檢視 | 相容模式 |
  唯讀 | 제한된 보기 | 호환 모드 | 읽기 전용`);

/** A Mac's dialogs; on Windows they are known by lacking the application's name, but for one that tells of opening. */
const DIALOG = anyOf(`
  opening | wird geöffnet | ouverture | abriendo | apertura | abrindo | öppnar | åbner | åpner | otwieranie | otevírání |
  открытие | açılıyor | 開いています | 正在打开 | 正在開啟 | 여는 중 |
  save | save as | open | speichern | speichern unter | sichern | sichern unter | öffnen | enregistrer |
  enregistrer sous | ouvrir | guardar | guardar como | abrir | salva | salva con nome | apri | salvar | salvar como |
  opslaan | opslaan als | openen | spara | spara som | öppna | gem | gem som | åbn | lagre | lagre som | åpne |
  tallenna | tallenna nimellä | avaa | zapisz | zapisz jako | otwórz | uložit | uložit jako | otevřít |
  сохранить | сохранить как | открыть | kaydet | farklı kaydet | aç |
  保存 | 名前を付けて保存 | 開く | 另存为 | 打开 | 儲存 | 另存新檔 | 打開 | 저장 | 다른 이름으로 저장 | 열기`);

/** For a document that has no name yet, also with its vault behind it, and for a dialog over one. */
export const NO_NAME = new RegExp(
  String.raw`^(?:${UNTITLED}[\s-]*\d*(?= [-–—] |$)|${NUMBERED}\d+(?:\.dwg)?$|${DIALOG}(?:…|\.\.\.)?$)`,
  'i',
);

/**
 * What mailboxes, chats and folders count, in languages that write it with a capital, and where the count may stand
 * first: "12 Nachrichten", "3 New Messages", "3 unread - Chat".
 */
export const COUNTED: ReadonlySet<string> = new Set(
  `unread message messages mail mails e-mail e-mails email emails item items notification notifications
  reminder reminders participant participants tab tabs
  ungelesen ungelesene nachricht nachrichten element elemente objekt objekte benachrichtigung benachrichtigungen
  erinnerung erinnerungen teilnehmer registerkarte registerkarten datei dateien mitglieder personen
  lus mensajes leídos notificaciones messaggi letti notifiche promemoria mensagens lidas notificações berichten
  ongelezen meddelanden olästa beskeder ulæste meldinger uleste viestiä lukematonta wiadomości nieprzeczytane
  zprávy nepřečtené сообщений сообщения непрочитанных повідомлень непрочитаних ileti okunmamış`.split(/\s+/),
);

/** Between a folder and what else is open in its window: "Plans and 2 more tabs". */
export const AND = anyOf(`
  and | und | et | y | e | en | och | og | ja | i | oraz | a | és | ve | și | и | та | και | および | 以及 | 和 | 及 | 및`);

/** Windows adds it to the title of a window that hangs. */
export const NOT_RESPONDING = new RegExp(
  `^${anyOf(`
  not responding | keine rückmeldung | ne répond pas | pas de réponse | no responde | non risponde |
  não respondendo | não está respondendo | não está a responder | reageert niet | svarar inte | svarer ikke |
  ei vastaa | nie odpowiada | brak odpowiedzi | neodpovídá | nem válaszol | yanıt vermiyor | nu răspunde |
  не отвечает | не відповідає | δεν αποκρίνεται | 応答なし | 未响应 | 無回應 | 沒有回應 | 응답 없음`)}$`,
  'i',
);
