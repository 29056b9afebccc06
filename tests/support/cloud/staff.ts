/*
 * Holds the server's staff directory and passwords, and the routes by which an owner's desktop
 * publishes them. Directory and passwords have separate revisions, and a publication must name the
 * current one to be applied. Passwords arrive sealed, are opened with the server's key and are
 * stored as salt and hash. Content that was applied before is answered from stored receipts,
 * without a second change.
 */
import { opened, publicText, sha256 } from './keys.ts'
import { type CloudState, type Json, ok, type Reply, type Route, refusal } from './model.ts'

export const newStaffState = () => ({
  /** Until a test says so no staff is taken, and its desktops keep their local passwords. */
  offered: false,
  /** The server's clock, where a test has stopped it. */
  clock: undefined as Date | undefined,
  /** What the server's own packages say of proofs, and whether they hold the keys for them. */
  proofs: { policy: undefined as boolean | undefined, material: false },
  revision: 0,
  credentialRevision: 0,
  /** These three by staff id. */
  members: new Map<string, Json>(),
  passwords: new Map<string, { salt: string; hash: string }>(),
  eventKeys: new Map<string, Buffer>(),
  /** These three by device id. */
  recipients: new Map<string, string>(),
  packages: new Map<string, Json>(),
  requests: new Map<string, { id: string; staffId?: string; approved: boolean; body: Json }>(),
  /** The staff id behind each token. */
  sessions: new Map<string, string>(),
})

export const serverTime = ({ staff }: CloudState) => (staff.clock ?? new Date()).getTime()

/**
 * Each field is preceded by its length as four bytes, so text cannot move from one field to the
 * next unnoticed: `ab` goes in as 00 00 00 02 61 62. The base64 fields are hashed as text, not
 * decoded.
 */
function digestOf({ context, ephemeralKey, nonce, ciphertext, tag }: Json): string {
  const framed = [context, ephemeralKey, nonce, ciphertext, tag].flatMap((field) => {
    const bytes = Buffer.from(field)
    return [Buffer.from(bytes.length.toString(16).padStart(8, '0'), 'hex'), bytes]
  })
  return sha256(Buffer.concat(framed)).toString('hex')
}

/**
 * The cursor is an offset into the members in order of insertion. With 5 members and a limit of 2
 * the cursors are 2, 4 and then null, as 6 is not below 5.
 */
function directoryPage({ staff, business }: CloudState, query: URLSearchParams): Reply {
  const from = Number(query.get('after'))
  const until = from + Number(query.get('limit'))
  return ok({
    business_id: business.businessId,
    data_epoch: business.dataEpoch,
    revision: staff.revision,
    members: [...staff.members.values()].slice(from, until),
    next_cursor: until < staff.members.size ? String(until) : null,
  })
}

export function staffRoutes(state: CloudState): Route[] {
  const { staff } = state
  const publicKey = publicText(state.keys.sealing)
  // These last as long as the routes made by this call, and are not part of the state that a test
  // can reach.
  const receipts = new Map<string, Json>()
  let lastPublicationDigest: string | undefined

  /** What comes again gets its first receipt. */
  function once(content: unknown, conflict: string | false, apply: () => Json): Reply {
    // A known content must be found before the conflict counts: its first arrival raised the
    // revision, so a repeat always names an old one. The key is the JSON text, so another order of
    // fields is another content.
    const key = JSON.stringify(content)
    if (!receipts.has(key) && conflict) return refusal(409, conflict)
    if (!receipts.has(key)) receipts.set(key, apply())
    return ok(receipts.get(key))
  }

  function keepPasswords(credentials: Json[]): Json {
    for (const { staff_id, salt, hash } of credentials) staff.passwords.set(staff_id, { salt, hash })
    // One step for the whole list, however many people are in it; an empty list leaves the
    // revision alone.
    if (credentials.length > 0) staff.credentialRevision++
    return { credentialRevision: staff.credentialRevision, registryRevision: staff.credentialRevision }
  }

  function takeDirectory(directory: Json, envelopes: Json[] = []): Reply {
    if (!staff.offered) return refusal(404, 'not_found')
    return once(
      directory,
      directory.expected_revision !== staff.revision && 'staff_directory_revision_conflict',
      () => {
        // Members are added or replaced by id. Those that the directory does not name stay, and
        // the desktop's local id is not kept.
        for (const { legacy_local_id: _, ...member } of directory.members) staff.members.set(member.staff_id, member)
        const first = envelopes.flatMap((envelope) => opened(state, envelope).credentials)
        // A directory brings passwords just for staff without one; it never overwrites a hash
        // already stored.
        keepPasswords(first.filter(({ staff_id }) => !staff.passwords.has(staff_id)))
        return { revision: ++staff.revision, count: directory.members.length }
      },
    )
  }

  // The revision is read from the envelope's header, which the sealing authenticates. An envelope
  // that expires exactly now is already refused.
  function takeCredentials(envelope: Json, purpose: string): Reply {
    const { header, credentials } = opened(state, envelope)
    if (header.purpose !== purpose || header.expiresAt <= serverTime(state)) return refusal(400, 'invalid_envelope')
    const conflict = header.credentialRevision !== staff.credentialRevision && 'staff_credential_revision_conflict'
    // Keyed by what was inside, as the same credentials sealed again make a different envelope but
    // should get the first receipt.
    return once([header.credentialRevision, credentials], conflict, () => {
      // Set just when credentials are applied, so a repeat leaves the digest of the envelope that
      // took effect.
      lastPublicationDigest = digestOf(envelope)
      return keepPasswords(credentials)
    })
  }

  const token = 'account or device'
  return [
    { at: 'POST /owner/staff-directory', token, answer: ({ body }) => takeDirectory(body) },
    { at: 'GET /owner/staff-directory', token, answer: ({ query }) => directoryPage(state, query) },
    {
      at: 'POST /owner/staff-auth/directory',
      token: 'account',
      answer: ({ body }) => takeDirectory(body.directory, body.credentials),
    },
    {
      at: 'GET /owner/staff-auth/key',
      token,
      answer: () => ok({ publicKey, lastPublicationDigest, credentialRevision: staff.credentialRevision }),
    },
    {
      at: 'POST /owner/staff-auth/credentials',
      token,
      answer: ({ body }) => takeCredentials(body, 'staff-auth-registration'),
    },
    {
      at: 'GET /owner/staff-auth/password-key/:id',
      token: 'account',
      // Gives what a reset needs: the key to seal to, and the `credentialRevision` that its header
      // must repeat.
      answer(_, id = '') {
        const { members, revision: directoryRevision, credentialRevision } = staff
        const member = members.get(id)
        return member
          ? ok({ member, publicKey, directoryRevision, credentialRevision })
          : refusal(404, 'staff_not_found')
      },
    },
    {
      at: 'POST /owner/staff-auth/reset-password',
      token: 'account',
      answer: ({ body }) => takeCredentials(body, 'staff-password-reset'),
    },
  ]
}
