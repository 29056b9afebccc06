import type { Page } from 'playwright-core'
import { password } from './business.ts'

/** Signs a test's user in as a person does, in whichever language the screen stands. */
export async function signIn(page: Page, username: string): Promise<void> {
  await page.locator('input[autocomplete="username"]').fill(username)
  await page.locator('input[autocomplete="current-password"]').fill(password)
  await page.keyboard.press('Enter')
  await page.locator('.sidebar').waitFor()
}
