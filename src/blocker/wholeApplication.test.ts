import { expect, it } from 'vitest';
import { type Process, wholeApplication } from './wholeApplication.ts';

/** Each line a process: what it was started by, whether it has a window, its maker and its path. */
const OFFICE = 'C:\\Program Files\\Microsoft Office\\root\\Office16';
const RUNNING: Process[] = `
  0 window  Microsoft Corporation | C:\\Windows\\explorer.exe
  0 hidden  Valve Corporation     | C:\\Games\\Steam\\steam.exe
  1 window  Valve Corporation     | C:\\Games\\Steam\\bin\\cef\\steamwebhelper.exe
  2 hidden  Valve Corporation     | C:\\Games\\Steam\\bin\\cef\\steamwebhelper.exe
  1 window  Valve Corporation     | C:\\Games\\Steam\\steamapps\\common\\Portal\\portal.exe
  0 hidden  Microsoft Corporation | ${OFFICE}\\OUTLOOK.EXE
  5 window  Microsoft Corporation | ${OFFICE}\\WINWORD.EXE
  6 hidden  Microsoft Corporation | ${OFFICE}\\ai.exe
  0 hidden  JetBrains s.r.o.      | C:\\JetBrains\\Toolbox\\bin\\jetbrains-toolbox.exe
  8 window  JetBrains s.r.o.      | C:\\JetBrains\\IntelliJ\\bin\\idea64.exe
  0 hidden  Foo Works             | C:\\Foo\\fooGuard.exe
 10 window  Foo Works             | C:\\Foo\\ui\\fooView.exe
  0 window  Foo Works             | C:\\Foo\\ui\\fooView.exe
 10 hidden  Somebody              | C:\\Foo\\tool.exe
  0 window                        | /Applications/Foo.app/Contents/MacOS/Foo
 14 window                        | /Applications/Foo.app/Contents/Frameworks/Foo Helper.app/Contents/MacOS/Foo Helper
 14 window                        | /Applications/Bar.app/Contents/MacOS/Bar
  0 hidden  Microsoft Corporation | C:\\Windows\\System32\\RuntimeBroker.exe
 17 window  Microsoft Corporation | C:\\Windows\\System32\\charmap.exe`
  .trim()
  .split('\n')
  .map((line, pid) => {
    const [, parent, window, maker, path] = /^\s*(\d+) +(\w+) *(.*?) *\| (.+)$/.exec(line)!;
    return { pid, parentPid: Number(parent), path, maker, hasWindow: window === 'window', responds: true };
  });

it.each([
  { seen: 2, whole: [1, 2, 3], what: 'Steam, and no game' },
  { seen: 4, whole: [4], what: 'a game, and not what started it' },
  { seen: 6, whole: [6, 7], what: 'Word, and not the mail program beside it' },
  { seen: 9, whole: [9], what: 'one program of a maker' },
  { seen: 11, whole: [10, 11], what: 'an unknown application with what starts it anew' },
  { seen: 18, whole: [18], what: 'a tool of Windows, and not what belongs to the system' },
  { seen: 15, whole: [14, 15], what: 'what lies in one bundle' },
])('finds the processes of $what', ({ seen, whole }) => {
  const found = wholeApplication(RUNNING, [RUNNING[seen]]).map(({ pid }) => pid);
  expect(found.sort((a, b) => a - b)).toEqual(whole);
});
