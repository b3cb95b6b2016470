/*
 * Turns the list of providers into a menu of web consoles, whose addresses come from the table of
 * vendors. The open state lives here and is changed by the opener, by the menu itself and by
 * choosing an item.
 */
import { useState } from 'react'
import type { ProviderUsage } from '../../../../../contract/index.ts'
import { VENDORS } from '../../../../../contract/vendors.ts'
import { Icon, isOpenAfterPress, RegButton } from '../../../../shared/index.ts'
import { Menu, MenuItem } from '../../layers/Menu.tsx'
import styles from './DashboardView.module.css'

/** Links to the vendors' own pages, which also show bills and limits. */
export function ConsoleMenu({ usage }: { usage: readonly ProviderUsage[] }) {
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  const consoles = usage.flatMap(({ providerId, providerName, vendor }) => {
    // A provider whose vendor has no entry or no console is dropped. If that leaves nothing, the
    // menu shows a sentence in place of items.
    const address = VENDORS[vendor]?.console
    return address ? [{ providerId, providerName, address }] : []
  })

  return (
    <Menu
      open={open}
      onClose={close}
      opener={
        <RegButton
          regId="app.open-console"
          surface="dashboard"
          className="button small"
          aria-expanded={open}
          onClick={event => setOpen(isOpenAfterPress(open, event))}
        >
          Open console
          <Icon name="down" size={12} />
        </RegButton>
      }
    >
      {consoles.length === 0 && (
        <p className={`empty ${styles.none}`}>None of your providers has a console on the web.</p>
      )}
      {consoles.map(({ providerId, providerName, address }, index) => (
        <MenuItem
          key={providerId}
          regId={`app.open-console.${providerId}`}
          surface="dashboard"
          data-first-focus={index === 0 || undefined}
          onClick={() => {
            // The menu is closed here, before the browser window opens.
            close()
            // With noreferrer, the opened page learns neither the referrer nor gets a handle on
            // this window.
            window.open(address, '_blank', 'noreferrer')
          }}
        >
          {providerName}
        </MenuItem>
      ))}
    </Menu>
  )
}
