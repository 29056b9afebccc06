import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { asText } from '../gateway/input.ts'

export const PASSWORD_MIN_LENGTH = 8
const PASSWORD_MAX_LENGTH = 256

/** A password as it is stored: salt and hash as hexadecimal text. */
export interface StoredPassword {
  readonly salt: string
  readonly hash: string
}

/** The salt enters as its text, not as the bytes that it spells: approvals and published credentials rely on it. */
export function derive(password: string, salt: string): Buffer {
  return scryptSync(password, salt, 64, { N: 16384, r: 8, p: 1 })
}

export function hashPassword(typed: unknown, salt: string = randomBytes(16).toString('hex')): StoredPassword {
  const password = asText(typed)
  if (password.length < PASSWORD_MIN_LENGTH) throw new Error('Password must be at least 8 characters')
  if (password.length > PASSWORD_MAX_LENGTH) throw new Error('Password must be 256 characters or fewer')
  if (password.includes('\0')) throw new Error('Password contains an invalid character')
  return { salt, hash: derive(password, salt).toString('hex') }
}

/** Anything else is nobody's password, and is not even hashed. */
export function isPasswordForm(typed: unknown): typed is string {
  return typeof typed === 'string' && typed !== '' && typed.length <= PASSWORD_MAX_LENGTH && !typed.includes('\0')
}

export function verifyPassword(password: string, salt: string, expectedHash: string): boolean {
  if (!isPasswordForm(password)) return false
  try {
    const expected = Buffer.from(expectedHash, 'hex')
    const actual = derive(password, salt)
    return expected.length === actual.length && timingSafeEqual(expected, actual)
  } catch {
    return false
  }
}

/**
 * Checked in place of an account that doesn't exist, so that the answer's time never tells which names do. Ready made:
 * to hash it at every start would take longer than to open the database.
 */
const DUMMY_LOGIN_CREDENTIAL: StoredPassword = {
  salt: '6f1d0c5b92e84a37b0c9d2e7f4a81536',
  hash: '9b73570635aa2726917104e519818fb1c119c1cc5c43910c9a7b437b751c61591c12eb8387821056760c42c81942f26a5bbecdd25195d37c8624fccc11919211',
}

/** An account row, as far as its password is concerned. */
export interface PasswordColumns {
  readonly password_salt: string
  readonly password_hash: string
}

/** Exactly one verification, also without an account, so that the answer's time never tells which names exist. */
export function isPasswordOf(account: PasswordColumns | undefined, typed: unknown): boolean {
  const { salt, hash } = account ? { salt: account.password_salt, hash: account.password_hash } : DUMMY_LOGIN_CREDENTIAL
  return verifyPassword(asText(typed), salt, hash)
}
