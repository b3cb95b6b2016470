/*
 * Draws a button that opens a small menu with the settings and the way to quit. Whether it is open
 * is held here, and both the button and the menu change it.
 */
import { useContext, useState } from 'react'
import { Icon, RegButton } from '../../../shared/index.ts'
import { Menu, MenuItem } from '../layers/Menu.tsx'
import { OperatorName } from '../signIn/operatorName.ts'
import styles from './UserMenu.module.css'

export function UserMenu({ onOpenSettings }: { onOpenSettings(): void }) {
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  // If there is no first element, this is undefined and the button shows the icon instead.
  const [initial] = useContext(OperatorName)

  return (
    <Menu
      open={open}
      onClose={close}
      opener={
        <RegButton
          regId="app.toggle-show-user-menu"
          surface="app"
          label="User menu"
          className={styles.user}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          {initial?.toUpperCase() ?? <Icon name="person" size={16} />}
        </RegButton>
      }
    >
      <MenuItem
        regId="app.user-menu-settings"
        surface="app"
        data-first-focus
        onClick={() => {
          // Closed first, so that the menu isn't left open when the settings appear.
          close()
          onOpenSettings()
        }}
      >
        Settings
      </MenuItem>
      <MenuItem regId="app.quit" surface="app" onClick={() => window.tavik.app.quit()}>
        Quit
      </MenuItem>
    </Menu>
  )
}
