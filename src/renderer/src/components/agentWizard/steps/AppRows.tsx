/*
 * Draws the rows for an agent's access to applications, one kind for those in the library and one
 * for those added by hand. Both read and write the same list, appPermissions, and share the frame
 * and the level menu. A library row may have no entry in that list yet and falls back to defaults,
 * while a row added by hand is drawn from its entry and can remove it.
 */
import type { AccessLevel, AppLibraryEntry, AppPermission } from '../../../../../contract/index.ts'
import { Icon, RegButton } from '../../../../shared/index.ts'
import { isMac } from '../../../lib/platform.ts'
import { ACCESS_LEVELS } from '../choices.ts'
import { permissionFor, permit } from '../permissions.ts'
import { AccessRow, LevelSelect } from './AccessRow.tsx'
import type { StepProps } from './Step.tsx'

type LibraryAppProps = Pick<StepProps, 'record' | 'change' | 'applications'> & { app: AppLibraryEntry }

export function LibraryApp({ app, record, change, applications }: LibraryAppProps) {
  // Undefined as long as the agent has no entry for this application. The level then counts as
  // none and approval as required.
  const permission = permissionFor(app, record.appPermissions)
  const level = permission?.accessLevel ?? 'none'
  const installed = applications.isInstalled(app)
  // Passes on just the field that changed, the level or the approval, and lets permit work it into
  // the latest list for this application.
  const set = (patch: Parameters<typeof permit>[2]) =>
    change(last => ({ appPermissions: permit(last.appPermissions, app, patch) }))

  return (
    <AccessRow
      icon={app.icon}
      name={app.name}
      state={installed ? '● Installed' : '○ Not detected'}
      active={level !== 'none'}
      dimmed={!installed}
      approval={{
        regId: 'settings.app-approval',
        required: permission?.requiresApproval ?? true,
        // Reachable only at a level other than none, since the row hides the approval box while it
        // is inactive.
        onChange: requiresApproval => set({ requiresApproval }),
      }}
      note={abilities(app, level)}
    >
      {!installed && level === 'none' && isMac() && (
        <RegButton
          regId="settings.locate"
          surface="settings"
          aria-label={`Locate ${app.name}`}
          className="button small bare"
          onClick={() => applications.locate(app)}
        >
          Locate
        </RegButton>
      )}
      <LevelSelect
        regId={`settings.app-access.${app.id}`}
        name={app.name}
        levels={ACCESS_LEVELS}
        value={level}
        onChange={accessLevel => set({ accessLevel })}
      />
    </AccessRow>
  )
}

/**
 * Gives the note under the approval box. Up to three capabilities are named: with read, write,
 * send and delete listed for a level, the note is "read · write · send".
 */
function abilities({ capabilities }: AppLibraryEntry, level: AccessLevel): string {
  // The levels none and full are answered before the lookup, which leaves only levels that have a
  // list in capabilities. The empty text makes the row leave out the note.
  if (level === 'none') return ''
  if (level === 'full') return 'Full access — all capabilities enabled'
  return capabilities[level].slice(0, 3).join(' · ')
}

/** The row of an application that the user has added by hand. */
export function ManualApp({ permission, change }: Pick<StepProps, 'change'> & { permission: AppPermission }) {
  const { appName, bundleId, accessLevel } = permission
  // The bundle id is what identifies an entry here, so a change of level or a removal reaches
  // every entry that carries it and leaves the others as they are.
  const isThis = (entry: AppPermission) => entry.bundleId === bundleId
  return (
    <AccessRow icon="📱" name={appName} state="● Manually registered" active={accessLevel !== 'none'}>
      <LevelSelect
        regId={`settings.wizard-app-access.${bundleId}`}
        name={appName}
        levels={ACCESS_LEVELS}
        value={accessLevel}
        onChange={level =>
          change(({ appPermissions }) => ({
            appPermissions: appPermissions.map(entry =>
              isThis(entry) ? { ...entry, accessLevel: level } : entry,
            ),
          }))
        }
      />
      <RegButton
        regId="settings.set-4"
        surface="settings"
        aria-label={`Remove ${appName}`}
        className="icon-button"
        onClick={() =>
          change(last => ({ appPermissions: last.appPermissions.filter(entry => !isThis(entry)) }))
        }
      >
        <Icon name="cross" size={16} />
      </RegButton>
    </AccessRow>
  )
}
