/*
 * Drives the inventory screen in a real browser and checks both what it shows and what the shop
 * has stored. A test opens a shop of its own, fills it through `asOwner`, `staff` or `sql`, and
 * hands the screen work to `inInventory`, which signs in, opens the list and closes the window
 * again. The shop outlives that window, so stored rows can still be read afterwards, and it is
 * stopped last. Locators such as `dialog` are looked up anew on each use and mean whatever is open
 * at that moment.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import { openShop, type TestShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

/**
 * Hands `work` a signed-in page that already shows the inventory. The `finally` closes the window
 * also when a check inside `work` throws; stopping the shop is left to the caller, because it may
 * still want to query it.
 */
async function inInventory(shop: TestShop, username: string, work: (page: Page, window: TestWindow) => Promise<void>) {
  const window = await openWindow(shop, { width: 1100, height: 700 })
  const { page } = window
  try {
    await signIn(page, username)
    // Playwright refuses to click a locator that matches several elements, so `first()` settles
    // which one is meant.
    await page.getByRole('button', { name: 'Inventory' }).first().click()
    await page.getByRole('heading', { name: 'Inventory' }).waitFor()
    await work(page, window)
  } finally {
    await window.close()
  }
}

/**
 * Takes the names as they stand at this moment: `allTextContents` neither waits nor retries. A
 * caller whose change needs a round trip has to wait for a row or a message first.
 */
const names = (page: Page) => page.locator('.table tbody tr td:first-child b').allTextContents()

test('the owner keeps products from the first one to the archive', async () => {
  const shop = await openShop()
  await shop.asOwner('products', 'create', {
    name: 'Flour',
    itemType: 'stock',
    barcode: '600',
    category: 'Old',
  })
  // Creating Flour has also made its category, which is therefore the one entry in the list. Set
  // aside on the next line, it serves twice: as a name that is already taken, and as the category
  // that Flour must keep at the end.
  const [old] = await shop.asOwner('categories', 'list')
  await shop.asOwner('categories', 'setActive', { id: old.id, isActive: false })
  await inInventory(shop, 'owner', async (page, window) => {
    const dialog = page.getByRole('dialog')
    // Passes the name of the screen as the message, so that a failure tells at which of the many
    // stops the fault was seen.
    const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)
    // Reads the table itself rather than the screen. A product saved twice would show up here as
    // two rows.
    const stored = () => shop.sql("SELECT * FROM products WHERE name LIKE 'Soda%'")
    await sound('list')

    // A category made on the way is there to be chosen at once.
    await page.getByRole('button', { name: 'Add product' }).click()
    await dialog.getByLabel('Product name').fill('Soda')
    await dialog.getByRole('button', { name: 'Manage business categories' }).click()
    // The registry opens over the product form, so two dialogs exist and the later one is meant.
    // Once it is closed, `last()` would find the product form again.
    const registry = dialog.last()
    // The existing category is written "Old" and is inactive. The refusal shows that neither the
    // small letter nor its being set aside frees the name.
    await registry.getByPlaceholder('New category name').fill('old')
    await registry.getByPlaceholder('New category name').press('Enter')
    await registry.getByText('That category already exists').waitFor()
    await registry.getByPlaceholder('New category name').fill('Drinks')
    await registry.getByPlaceholder('New category name').press('Enter')
    await page.getByText('Category created').waitFor()
    await sound('category registry')
    await registry.getByRole('button', { name: 'Done' }).click()
    await dialog.getByLabel('Category').selectOption('Drinks')

    // The Enter of a scanner goes on to the next field; a code that is taken keeps the form.
    await dialog.getByLabel('Barcode').fill('600')
    await dialog.getByLabel('Barcode').press('Enter')
    await dialog.getByLabel('Selling price').fill('500')
    // The price ends no product: its stock is typed behind it.
    await page.keyboard.press('Enter')
    await page.keyboard.type('24')
    await dialog.getByRole('button', { name: 'Save' }).click()
    // The save was refused for want of a cost. Joining both locators demands that the focused,
    // invalid field is the cost price itself, so the fill also proves where the keyboard was put.
    await dialog.locator('input:focus:invalid').and(dialog.getByLabel('Cost price')).fill('9700')
    await dialog.getByText('1 pcs sells for 500 RWF. Is the cost for another unit?').waitFor()
    // A cost of 0 counts as filled in, unlike an empty one. The save now gets as far as the
    // barcode 600, which belongs to Flour.
    await dialog.getByLabel('Cost price').fill('0')
    await dialog.getByRole('button', { name: 'Save' }).click()
    await dialog.getByText('SKU or barcode already exists').waitFor()
    await sound('add product')
    await dialog.getByLabel('Barcode').fill('601')
    // Holding the answer back keeps the first save under way while the second click of the double
    // click arrives. The single row expected below shows that only one product came of it.
    window.delay('products', 'create', 200)
    await dialog.getByRole('button', { name: 'Save' }).dblclick()
    await page.getByText('Product added').waitFor()
    assert.deepEqual(
      stored().map(({ selling_price, stock_quantity, barcode }) => [selling_price, stock_quantity, barcode]),
      [[500, 24, '601']],
    )

    // A scanner looks up one product after the other.
    await page.getByPlaceholder('Search name, SKU').click()
    for (const [code, name] of [
      ['600', 'Flour'],
      ['601', 'Soda'],
    ] as const) {
      // The field is not emptied between the codes. If the second were added to the first, the
      // search would be for 600601 and find nothing.
      await page.keyboard.type(`${code}\n`)
      assert.deepEqual(await names(page), [name])
    }
    // Neither product is called Drinks: Soda is found by its category, with the capitals and the
    // outer spaces ignored.
    await page.getByPlaceholder('Search name, SKU').fill(' DRINKS ')
    assert.deepEqual(await names(page), ['Soda'])
    // The pattern also fits "Soda 300 ml", so this locator goes on working after the product is
    // renamed.
    const row = page.getByRole('row', { name: /Soda/ })
    await row.getByRole('button', { name: 'Update price' }).click()
    // No field is clicked first, so the dialog has to open with the keyboard in its price.
    await page.keyboard.type('550')
    await dialog.getByLabel('Reason').fill('Season')
    await sound('price')
    await dialog.getByRole('button', { name: 'Update price' }).click()
    await row.getByText('550 RWF').waitFor()

    await row.getByRole('button', { name: 'Edit' }).click()
    // A new packaging's code takes the place of the old one, while a name is mended.
    await dialog.getByLabel('Barcode').click()
    // The click has selected the old code, so typing replaces it. Otherwise the field would hold
    // both codes and Flour's would not be recognised.
    await page.keyboard.type('600')
    await dialog.getByText('Flour has this code.').waitFor()
    await dialog.getByLabel('Barcode').fill('601')
    await dialog.getByLabel('Product name').click()
    // In the name, a click only sets the cursor behind the last letter. The words are added to
    // "Soda" instead of replacing it.
    await page.keyboard.type(' 300 ml')
    // Also the Enter of a scanner that was fired too early.
    await page.keyboard.press('Enter')
    // Nothing is asked on the way to a price of 550.
    const price = dialog.getByLabel('Selling price').first()
    for (const [cost, typed, asked] of [
      ['9700', '550', ['1 pcs sells for 550 RWF. Is the cost for another unit?']],
      ['400', '5', []],
    ] as const) {
      // Enter leads from the cost to the selling price and selects what is there. In the second
      // round the price is just 5, far below the cost of 400, yet no question may appear, since 5
      // can be the beginning of 550.
      await dialog.getByLabel('Cost price').fill(cost)
      await page.keyboard.press('Enter')
      await page.keyboard.type(typed)
      assert.deepEqual(await dialog.locator('.dialog-foot p').allTextContents(), asked)
    }
    await price.fill('550')
    const newUnit = dialog.locator('.new-unit')
    await newUnit.getByLabel('Unit').fill('crate')
    await newUnit.getByLabel('= …').fill('24')
    // The form's own save would drop the unit.
    const save = dialog.getByRole('button', { name: 'Save changes' })
    await dialog.getByRole('button', { name: 'Save changes', disabled: true }).waitFor()
    await sound('a unit that is not yet saved')
    // Enter in this field saves the unit alone and leaves the form open, with its changed name
    // still unsaved.
    await newUnit.getByLabel('= …').press('Enter')
    // The crate was given no price of its own, so it shows the calculated one: 24 × 550 = 13,200.
    await dialog.getByText('1 crate = 24 pcs · 13,200 RWF').waitFor()
    await sound('edit')
    assert.equal(
      await dialog.getByLabel('Product name').inputValue(),
      'Soda 300 ml',
      'a new unit leaves the form alone',
    )
    // An emptied price is no price of 0.
    await price.fill('')
    await save.click()
    await dialog.getByText('Fill this in.').waitFor()
    await price.fill('550')
    await save.click()
    await page.getByRole('row', { name: /Soda 300 ml/ }).waitFor()

    // Both clicks stay within the row, so a button of the same name elsewhere on the page isn't
    // hit.
    const chooseMore = async (name: string) => {
      await row.getByRole('button', { name: 'More' }).click()
      await row.getByRole('button', { name }).click()
    }
    await chooseMore('Delete if unused')
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete if unused' }).click()
    await page.getByText('This item already has business history. Archive it instead.').waitFor()
    await chooseMore('Archive')
    await page.getByText('Product archived').waitFor()
    // The search for drinks still stands, so archiving its only hit leaves the list empty. With
    // the other status, the same search finds the product again.
    await page.getByText('No matching records').waitFor()
    await page.getByLabel('Status').selectOption('inactive')
    assert.deepEqual(await names(page), ['Soda 300 ml'])

    // Editing an item whose category was set aside keeps that category, and its supplier and subcategory.
    await page.getByLabel('Status').selectOption('active')
    await page.getByPlaceholder('Search name, SKU').fill('')
    shop.sql("INSERT INTO suppliers (id, name) VALUES (1, 'Lake Farms')")
    shop.sql('INSERT INTO subcategories (id, category_id, name) VALUES (1, ?, ?)', old.id, 'Baking')
    shop.sql("UPDATE products SET preferred_supplier_id = 1, subcategory_id = 1 WHERE name = 'Flour'")
    // The rows above were written behind the page's back. Leaving the screen and coming back makes
    // it read them.
    await page.getByRole('button', { name: 'Dashboard' }).click()
    await page.getByRole('button', { name: 'Inventory' }).first().click()
    await page.getByRole('row', { name: /Flour/ }).getByRole('button', { name: 'Edit' }).click()
    await dialog.getByLabel('Low-stock threshold').fill('9')
    await dialog.getByRole('button', { name: 'Save changes' }).click()
    await page.getByText('Product updated').last().waitFor()
    const [flour] = shop.sql("SELECT * FROM products WHERE name = 'Flour'")
    // Only the threshold was touched, from which follows the 9. The other three values have to
    // pass through the form unharmed, though the category is no longer an active one.
    assert.deepEqual(
      [flour.low_stock_threshold, flour.category_id, flour.subcategory_id, flour.preferred_supplier_id],
      [9, old.id, 1, 1],
    )
  })
  await shop.stop()
})

// The factor says how many base units the new unit holds, and the price is compared with factor ×
// base price. For sugar at 1,400 a kg, 0.02 kg comes to 28, so 47,000 is refused as a factor typed
// upside down. A gram comes to 1.4, which is no whole amount, so it needs a price of its own. A
// jar of 0.8 kg comes to 1,120 and may still cost 1,680, and two kilograms may cost 1,400, but not
// 1,200.
test('a new unit is saved only the right way round, and with a price of its own where rounding would change it', async () => {
  const shop = await openShop()
  for (const product of [
    { name: 'Biscuits', unit: 'carton', sellingPrice: 10_800 },
    { name: 'Sugar', unit: 'kg', sellingPrice: 1400 },
    { name: 'Flour', unit: 'kg' },
  ])
    await shop.asOwner('products', 'create', product)
  await inInventory(shop, 'owner', async (page) => {
    const dialog = page.getByRole('dialog')
    // The lookup is limited to the new unit's part of the form, because the product's own fields
    // carry labels such as "Selling price" too.
    const [unit, factor, price] = ['Unit', '= …', 'Selling price'].map((label) =>
      dialog.locator('.new-unit').getByLabel(label),
    ) as [Locator, Locator, Locator]
    // An empty price means that none is typed. Flour has no selling price, so there is nothing to
    // compare its sack with and 330 is accepted.
    const cases: [product: string, unit: string, factor: string, price: string, outcome: string][] = [
      [
        'Biscuits',
        'pcs',
        '24',
        '450',
        '24 carton can’t cost 450 RWF, as 1 carton costs 10,800 RWF. 1 carton is sold whole.',
      ],
      ['Biscuits', 'pcs', '0.0417', '', '1 carton is sold whole. To sell less, empty the barcode'],
      ['Sugar', 'bag', '0.02', '47000', '0.02 kg can’t cost 47,000 RWF, as 1 kg costs 1,400 RWF.'],
      ['Sugar', 'sack', '50', '1400', '50 kg can’t cost 1,400 RWF, as 1 kg costs 1,400 RWF.'],
      ['Sugar', 'g', '0.001', '', 'Fill this in.'],
      ['Sugar', 'g', '0.001', '2', '1 g = 0.001 kg · 2 RWF'],
      ['Sugar', 'half', '2', '1200', '2 kg can’t cost 1,200 RWF, as 1 kg costs 1,400 RWF.'],
      ['Sugar', 'half', '0.5', '750', '1 half = 0.5 kg · 750 RWF'],
      ['Sugar', 'jar', '0.8', '1680', '1 jar = 0.8 kg · 1,680 RWF'],
      ['Sugar', 'pair', '2', '1400', '1 pair = 2 kg · 1,400 RWF'],
      ['Flour', 'sack', '25', '330', '1 sack = 25 kg · 330 RWF'],
    ]
    for (const [name, ...typed] of cases) {
      // Taking the outcome off the end leaves unit, factor and price, in the same order as the
      // three locators below.
      const outcome = typed.pop() as string
      await page.getByRole('row', { name }).getByRole('button', { name: 'Edit' }).click()
      for (const [at, field] of [unit, factor, price].entries()) await field.fill(typed[at] as string)
      await price.press('Enter')
      await dialog.getByText(outcome).waitFor()
      await dialog.getByRole('button', { name: 'Cancel' }).click()
    }

    // What counts is the price in the form, also before it is saved.
    await page.getByRole('row', { name: 'Biscuits' }).getByRole('button', { name: 'Edit' }).click()
    await unit.fill('box')
    await factor.fill('24')
    // The placeholder offers the calculated price: 24 × 10,800 = 259,200.
    assert.equal(await price.getAttribute('placeholder'), '259200')
    await price.fill('10500')
    // At the stored 10,800 a carton, 24 cartons for 10,500 would cost less than one. With 450 in
    // the form they come to 10,800, and 10,500 is a plausible price.
    await dialog.getByLabel('Selling price').first().fill('450')
    await price.press('Enter')
    await dialog.getByText('1 box = 24 carton · 10,500 RWF').waitFor()
  })
  await shop.stop()
})

test('the owner hears which unit keeps its price, and what lies on the shelf of an archived product', async () => {
  const shop = await openShop()
  const { id: productId } = await shop.asOwner('products', 'create', {
    name: 'Juice',
    sellingPrice: 900,
    openingStock: 48,
  })
  // The box cost as much as its bottles; a pack has no price of its own.
  for (const unit of [
    { displayUnit: 'box', factorToBase: 12, sellingPrice: 10_800 },
    { displayUnit: 'pack', factorToBase: 6 },
  ])
    await shop.asOwner('products', 'saveUnitConversion', { productId, ...unit })
  await inInventory(shop, 'owner', async (page, window) => {
    const dialog = page.getByRole('dialog')
    // Compares the whole text, so an unexpected addition fails as well. Closing the toast at the
    // end matters: the next call would otherwise find the old one beside its own.
    const says = async (words: string) => {
      const toast = page.locator('.toast')
      await toast.waitFor()
      assert.equal(await toast.textContent(), words)
      await dialog.waitFor({ state: 'detached' })
      await toast.getByRole('button', { name: 'Close' }).click()
    }
    const change = async (open: string, label: string, value: string, save: string) => {
      await page.getByRole('row', { name: /Juice/ }).getByRole('button', { name: open }).first().click()
      await dialog.getByLabel(label).first().fill(value)
      if (open === 'Update price') await dialog.getByLabel('Reason').fill('Season')
      await dialog.getByRole('button', { name: save }).click()
    }
    // Twelve bottles now come to 14,400 while the box stays at 10,800, so the box is named. The
    // pack has no price of its own, follows the bottle and isn't mentioned.
    await change('Update price', 'New price', '1200', 'Update price')
    await says('Price updated · Not changed: box 10,800 RWF')
    // A minimum price leaves the selling price alone, so there is nothing to say about the box.
    await change('Update price', 'Minimum price', '1000', 'Update price')
    await says('Price updated')
    await change('Edit', 'Selling price', '1100', 'Save changes')
    await says('Product updated · Not changed: box 10,800 RWF')
    // The units can't be read now, but the product itself is still saved. The message then leaves
    // out the addition instead of reporting a failed save.
    window.fail('products', 'unitConversions', 'Unreadable')
    await change('Edit', 'Selling price', '1300', 'Save changes')
    await says('Product updated')

    await page.getByRole('button', { name: 'More' }).click()
    await page.getByRole('button', { name: 'Archive', exact: true }).click()
    await says('Product archived · Current stock: 48 pcs')
  })
  await shop.stop()
})

test('a category that is renamed meanwhile is neither made anew nor hides the list', async () => {
  const shop = await openShop()
  await shop.asOwner('products', 'create', { name: 'Soda', sellingPrice: 500, category: 'Drnks' })
  await inInventory(shop, 'owner', async (page) => {
    const dialog = page.getByRole('dialog')
    // The list is filtered by the old name before the renaming. A filter that held on to that name
    // would show an empty list afterwards.
    await page.getByLabel('Category', { exact: true }).selectOption('Drnks')
    await page.getByRole('button', { name: 'Add product' }).click()
    await dialog.getByLabel('Product name').fill('Juice')
    await dialog.getByLabel('Selling price').fill('700')
    await dialog.getByLabel('Category').selectOption('Drnks')
    await dialog.getByRole('button', { name: 'Manage business categories' }).click()
    await dialog.getByLabel('Category name', { exact: true }).fill('Drinks')
    await page.keyboard.press('Enter')
    await page.getByText('Category updated').waitFor()
    await dialog.getByRole('button', { name: 'Done' }).click()
    // The form chose the category under its old name. Juice has to land in the renamed one;
    // sending the old name would bring "Drnks" back as a second category.
    await dialog.getByRole('button', { name: 'Save' }).click()
    await page.getByRole('row', { name: /Juice/ }).waitFor()
    assert.deepEqual(await names(page), ['Juice', 'Soda'])
  })
  assert.deepEqual(
    (await shop.asOwner('categories', 'list')).map(({ name }: { name: string }) => name),
    ['Drinks'],
  )
  await shop.stop()
})

test('the inventory manager adds products but sees no costs and edits none', async () => {
  const shop = await openShop()
  await shop.staff('housekeeper', 'eric')
  const { id: productId } = await shop.asOwner('products', 'create', { name: 'Juice' })
  // Juice is archived, so it exists but isn't in the list. That difference is needed for the
  // notice below.
  await shop.asOwner('products', 'setActive', { productId, isActive: false })
  await shop.asOwner('products', 'create', {
    name: 'Soda',
    costPrice: 350,
    sellingPrice: 500,
    category: 'Drinks',
  })
  await inInventory(shop, 'eric', async (page) => {
    // The headers are read without waiting, so a row has to be there first.
    await page.getByRole('row', { name: /Soda/ }).waitFor()
    assert.deepEqual(await page.getByRole('columnheader').allTextContents(), [
      'Product name',
      'SKU / Barcode',
      'Current stock',
      'Selling price',
    ])
    await page.getByRole('button', { name: 'Add product' }).click()
    const isKnown = page.getByText('This product is in the list already.')
    // The small letter and the space at the end don't hide that this is Soda.
    await page.getByLabel('Product name').fill('soda ')
    await isKnown.waitFor()
    await page.getByLabel('Product name').fill('Juice')
    await isKnown.waitFor({ state: 'hidden' })
    await page.keyboard.press('Escape')
    await page.getByRole('tab', { name: 'Categories' }).click()
    await page.getByRole('button', { name: 'Manage business categories' }).click()
    // The registry opens for this user too, but its entries carry no button to change them with.
    assert.deepEqual(await page.getByRole('dialog').locator('li button').count(), 0)
  })
  await shop.stop()
})

test('a list that fails to follow a change says so, and the next change brings both', async () => {
  const shop = await openShop()
  await inInventory(shop, 'owner', async (page, window) => {
    const add = async (name: string) => {
      await page.getByRole('button', { name: 'Add product' }).first().click()
      await page.getByLabel('Product name').fill(name)
      await page.getByLabel('Selling price').fill('500')
      await page.getByRole('button', { name: 'Save' }).click()
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    }
    await add('Soda')
    await page.getByRole('cell', { name: 'Soda' }).waitFor()
    // The product is still stored; what fails is reading the categories again afterwards. The form
    // therefore closes as usual, and the page reports the error.
    window.fail('categories', 'list', 'database is locked')
    await add('Milk')
    await page.getByRole('alert').getByText('database is locked').waitFor()
    // Without a message, the call lifts the failure set above.
    window.fail('categories', 'list')
    await add('Bread')
    await page.getByRole('cell', { name: 'Bread' }).waitFor()
    // Milk was saved while the list could not follow, and now appears together with Bread.
    assert.deepEqual(await names(page), ['Bread', 'Milk', 'Soda'])
  })
  await shop.stop()
})
