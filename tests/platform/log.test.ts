/*
 * Runs short scripts in a process of their own, each with the log module loaded, and then compares
 * the log file and what the console got with what is expected. A separate process is needed
 * because the scripts change the clock, catch the console and even kill themselves. One test
 * covers what is kept, shortened or left out, the other a log that cannot be written.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../support/folder.ts'

/** What a program says whose log is in the folder. Its minute never ends. */
function run(folder: string, script: string) {
  const log = new URL('../../src/platform/log.ts', import.meta.url).href
  const file = join(temporaryFolder(), 'program.mjs')
  // Imports run before the rest of the script, so the clock stops at 0 once the module is loaded,
  // and a fault that comes again stays within the same minute.
  writeFileSync(file, `import { keepLog, logFault } from '${log}'\nDate.now = () => 0\n${script}`)
  const { signal, status, stdout, stderr } = spawnSync(process.execPath, [file, folder], {
    env: { ...process.env, TZ: 'Africa/Kigali', FORCE_COLOR: '1' },
  })
  // A killed process has a signal and a null status, one that ended by itself has only the status.
  return { end: signal ?? status, said: String(stdout) + stderr }
}

test('what a console would show is kept at once, each fault once a minute and without the values that it quotes', () => {
  const folder = temporaryFolder()
  const log = join(folder, 'quillmart.log')
  // At this size keepLog puts the old log aside, whole, as quillmart-older.log and begins a new
  // one.
  const older = 'x'.repeat(1_000_001)
  writeFileSync(log, older)
  // Of the eight failures, each raised twice, four are kept, once each. 'Try again' is kept and
  // has a TypeError as its cause; the refusal, a plain Error without one, is not. The script ends
  // by SIGKILL right after its thread, so a line that was still waiting to be written would be
  // lost.
  run(
    folder,
    `import { DatabaseSync } from 'node:sqlite'
    import { Worker } from 'node:worker_threads'
    keepLog(process.argv[2], '2.4.0')
    const db = new DatabaseSync(':memory:')
    db.exec(\`CREATE TABLE facts (id); INSERT INTO facts VALUES (1); PRAGMA max_page_count = 3;
      CREATE TRIGGER kept BEFORE DELETE ON facts BEGIN SELECT RAISE(ABORT, 'Aline keeps it'); END\`)
    const failures = {
      table: () => db.exec('SELECT * FROM payment_methods'),
      reading: () => undefined.price,
      quoting: () => Buffer.from(7777),
      wrapped: () => { try { null.x } catch (cause) { throw new Error('Try again', { cause }) } },
      refusal: () => { throw new Error('Aline owes too much') },
      trigger: () => db.exec('DELETE FROM facts'),
      fullDisk: () => db.exec('INSERT INTO facts VALUES (zeroblob(99999))'),
      parsing: () => JSON.parse('Aline'),
    }
    for (const time of ['first', 'again'])
      for (const [name, fail] of Object.entries(failures))
        try { fail() } catch (error) { logFault(name, error) }
    console.error('Orvanta job:', new SyntaxError(\`Unexpected token 'A', "Aline" is not valid JSON\`))
    new Worker('console.error("a thread")', { eval: true })
      .on('exit', () => setImmediate(() => process.kill(process.pid, 'SIGKILL')))`,
  )
  assert.equal(readFileSync(join(folder, 'quillmart-older.log'), 'utf8'), older)
  const kept = readFileSync(log, 'utf8')
  // Only lines that begin with a time count as entries, which passes over the lines of the stacks.
  const entries = [...kept.matchAll(/^(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d) (.*)/gm)]
  assert.deepEqual(
    entries.map(([, , said]) => said),
    [
      'Orvanta 2.4.0 starts.',
      'Quillmart table: Error: no such table: payment_methods',
      "Quillmart reading: TypeError: Cannot read properties of undefined (reading 'price')",
      'Quillmart quoting: TypeError [ERR_INVALID_ARG_TYPE]: The first argument must be of type string or an instance of Buffer, ArrayBuffer, or Array or an Array-like Object. Received …',
      'Quillmart wrapped: Error: Try again',
      "Orvanta job: SyntaxError: Unexpected token 'A', …is not valid JSON",
      'a thread',
    ],
  )
  // Kigali is two hours ahead of UTC all year, so +02:00 turns the local time in the log back into
  // an instant.
  assert.ok(Math.abs(Date.parse(`${entries[0]?.[1]}+02:00`) - Date.now()) < 60_000, 'by the shop’s clock')
  assert.match(kept, /\n +at .*reading/)
  assert.doesNotMatch(kept, /Aline|7777|\x1b/)
})

test('where no log can be written, the program goes on as if there were none', () => {
  const blocked: Record<string, (folder: string) => void> = {
    'a folder in its place': (folder) => mkdirSync(join(folder, 'quillmart.log'), { recursive: true }),
    'a file in the place of the folder': (folder) => writeFileSync(folder, ''),
    'a full disk'(folder) {
      mkdirSync(folder)
      // Linux lets /dev/full be opened but fails each write to it for want of space.
      if (process.platform === 'linux') symlinkSync('/dev/full', join(folder, 'quillmart.log'))
    },
  }
  for (const [name, block] of Object.entries(blocked)) {
    const folder = join(temporaryFolder(), 'data')
    block(folder)
    // The two outputs are joined in run, so even a warning on stderr would break the equality.
    assert.deepEqual(
      run(folder, "keepLog(process.argv[2], '2.4.0'); console.log('sold')"),
      { end: 0, said: 'sold\n' },
      name,
    )
  }
})
