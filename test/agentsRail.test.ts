/*
 * Checks in a 960 × 600 window that an agent's card opens and closes properly by mouse, keyboard
 * and programmatic call, and that its trust list works by keys. Two agents are created so that the
 * checks also show that the other card stays shut.
 */
import { expect } from 'vitest'
import { signIn } from './signIn.ts'
import { story } from './story.ts'

story(
  'in a small window an agent’s card opens beside its icon, for pointer, keyboard and chief',
  async ({ app }) => {
    const main = await app.window()
    const { page } = main
    const create = (name: string) =>
      page.evaluate(async given => {
        const icon = { workspaceId: 'ws-default', name: given, icon: '', color: '#4A9EFF' }
        return (await window.tavik.agents.create(icon)).agent.id
      }, name)
    // The agents are created behind the window's back, so the page is reloaded, and then needs a
    // new sign-in.
    const [mira, otto] = [await create('Mira'), await create('Otto')]
    await page.reload()
    await signIn(main)
    await page.setViewportSize({ width: 960, height: 600 })

    const edit = (id: string) => main.control(`app.edit-agent.${id}`)
    /** Whether a person can see and press the card's button. */
    const isOpen = (id: string) =>
      edit(id).evaluate(button => {
        const { x, y, width, height } = button.getBoundingClientRect()
        return button.contains(document.elementFromPoint(x + width / 2, y + height / 2))
      })
    const open = async () => [await isOpen(mira), await isOpen(otto)]

    await main.waitForControl(`app.edit-agent.${otto}`)
    expect(await open()).toEqual([false, false])

    await page.mouse.move(28, 112)
    await expect.poll(open).toEqual([true, false])
    // Moving from the icon onto the card must not close it, or its buttons couldn't be reached.
    await edit(mira).hover()
    expect(await open()).toEqual([true, false])
    await page.mouse.move(600, 300)
    await expect.poll(open).toEqual([false, false])

    await main.control('app.spawn').focus()
    await page.keyboard.press('Tab')
    await expect.poll(open).toEqual([true, false])
    await page.keyboard.press('Escape')
    await expect.poll(open).toEqual([false, false])

    await main.invoke(`app.toggle-expanded.${otto}`)
    await expect.poll(open).toEqual([false, true])

    const trust = main.control(`app.trust-mode.${otto}`)
    const stored = () => page.evaluate(id => window.tavik.agents.getTrustStats(id), otto)
    await trust.click()
    // Arrow keys only move through the open list. Escape drops the choice, so the stored mode must
    // still be `supervised`.
    for (const key of ['ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
    await main.picture('trust-list')
    await page.keyboard.press('Escape')
    await page.keyboard.press('a')
    await page.keyboard.press('Escape')
    expect(await trust.inputValue()).toBe('supervised')
    expect(await open()).toEqual([false, true])
    expect(await stored()).toMatchObject({ trustMode: 'supervised' })
    await trust.click()
    for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key)
    await expect.poll(stored).toMatchObject({ trustMode: 'semi' })
    // Typing a letter jumps to the entry that begins with it, and Enter stores it.
    for (const key of ['a', 'Enter']) await page.keyboard.press(key)
    await expect.poll(stored).toMatchObject({ trustMode: 'autonomous' })

    await main.click(`app.edit-agent.${otto}`)
    await page.getByRole('dialog', { name: 'Otto' }).waitFor()
    await page.mouse.click(700, 500)
    await page.getByRole('dialog', { name: 'Otto' }).waitFor({ state: 'detached' })
    await expect.poll(open).toEqual([false, false])
  },
)
