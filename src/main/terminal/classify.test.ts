import { afterEach, expect, test, vi } from 'vitest'
import { classifyCommand } from './classify.ts'

afterEach(() => vi.unstubAllGlobals())

const CASES = {
  safe: [
    'git status',
    'git log --oneline',
    'git tag',
    'git remote -v',
    'ls | grep x',
    'ls; pwd\ndate',
    'cat notes.txt',
    'find . -name "*.ts" | sort | head',
    'for f in a b; do cat "$f"; done',
    'echo "Today: $(date)"',
    "grep 'a; sudo b' notes.txt",
    'ls # sudo id',
    'env',
  ],
  dangerous: [
    '',
    'rm -rf build',
    'make all',
    'sux',
    './ls',
    'ls > out.txt',
    'ls 2>&1',
    'cat setup.sh | bash',
    'cat rm.txt',
    'git branch -D old',
    'git branch -f main HEAD~5',
    'git tag release',
    'git push',
    'git remote add x y',
    'git diff --output=notes.txt',
    // Each command counts, wherever the shell begins one.
    'ls; make all',
    'ls\nmake all',
    'ls & make all',
    '(ls; make all)',
    'if true; then make all; fi',
    'echo "$(make all)"',
    'echo `make all`',
    'cat <<E\n$(make all)\nE',
    'f() { make all; }; ls',
    // What only reads can be told to write, and to start others.
    'find . -delete',
    'find . -exec touch {} ;',
    'find . $(echo -delete)',
    'sort -o notes.txt notes.txt',
    'sort -ro notes.txt notes.txt',
    'sort --outp=notes.txt notes.txt',
    'uniq a b',
    'env make all',
    'PATH=/tmp/x ls',
    'PATH=/tmp/x; ls',
    '$X',
    'echo "unfinished',
    '$('.repeat(20_000),
  ],
  forbidden: [
    'sudo ls',
    'su',
    'su root',
    'ls && sudo rm x',
    'ls\nsudo rm x',
    'echo $(sudo id)',
    'echo "`sudo id`"',
    '(sudo id)',
    '{ sudo id; }',
    '! sudo id',
    'time sudo id',
    'X=1 sudo id',
    '>f sudo id',
    '/usr/bin/sudo id',
    'SUDO id',
    's\'u\'"do" id',
    '\\sudo id',
    'su\\\ndo id',
    'case x in x) sudo id;; esac',
    'f() { sudo id; }; f',
    'cat <<E\n$(sudo id)\nE',
    'sh <<E\nsudo id\nE',
    'echo sudo id | sh',
    'env X=1 sudo id',
    "env -S'sudo id'",
    "sh -c 'cd /; sudo id'",
    `sh -c "sh -c 'sudo id'"`,
    'eval "ls; sudo id"',
    'ls | xargs -n1 sudo rm',
    'find . -exec sudo rm {} ;',
    '{sudo,id}',
    '$(which sudo) id',
    // Quoted for one shell, a command of its own for another.
    "echo $'\\'; sudo id; #'",
    "echo $'a\\'; sudo id; #'",
    'ls &>f sudo id',
    '((sudo id))',
    '[[ x && sudo id ]]',
    'echo "unfinished; sudo id',
  ],
} as const

test.each(Object.entries(CASES))('%s commands', (expected, lines) => {
  const others = lines.filter(line => classifyCommand(line) !== expected)
  expect(others).toEqual([])
})

test('the interpreter of Windows splits a line in its own way', () => {
  vi.stubGlobal('process', { ...process, platform: 'win32' })
  const classes = {
    safe: ['whoami', 'type notes.txt | find "x"', 'git status'],
    dangerous: ['del notes.txt', "echo 'a & del notes.txt'", 'echo %X%', 'sort /O a b', 'dir&format c:'],
    forbidden: [
      'runas /user:admin cmd',
      "echo 'a & runas /user:admin cmd'",
      'r^unas /user:admin cmd',
      'C:\\Windows\\System32\\RunAs.exe /user:admin cmd',
      'echo %X:runas=%',
      '@runas,/user:admin cmd',
      'start runas /user:admin cmd',
      'ls\r\nsudo dir',
    ],
  }
  for (const [expected, lines] of Object.entries(classes)) {
    expect(lines.filter(line => classifyCommand(line) !== expected)).toEqual([])
  }
})
