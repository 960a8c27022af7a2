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

/** A Mac's dialogs; on Windows they are known by lacking the application's name. */
const DIALOG = anyOf(`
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
