import type { Row } from './perform.ts'

/** What Ada notes of a task that was flagged. */
const LESSON = [
  '---',
  'Date: #',
  'Flagged: quality',
  'Reason: Two are missing',
  'Resolution: (pending)',
  'Task: "Count the lamps of shop 8"',
].map(line => `# Learn Log — Ada: + ${line}`)

/**
 * Each action of the chief at least once, with what has to be true afterwards. Where two records are alike, the chief is
 * refused first, and then names the one that is meant.
 */
export const ACTIONS = {
  records: [
    ['projects.view', {}, { reads: ['Shades', 'Orrinson'] }],
    [
      'project.create',
      { name: 'Sofas' },
      { changes: ['+ projects “Sofas”', 'active_context singleton: project_id = #'] },
    ],
    ['project.update', { project: 'Lamps', name: 'Lights' }, { refused: 'fits more than one project' }],
    [
      'project.update',
      { project: 'orrin-lamps', name: 'Lights' },
      { changes: ['projects orrin-lamps: name = Lights'] },
    ],
    [
      'project.delete',
      { project: 'Lamps' },
      { left: 'projectSwitcher.delete.lamps', press: [], changes: ['projects lamps: archived = 1'] },
    ],
    ['client.create', { name: 'Vale' }, { changes: ['+ clients “Vale”'] }],
    [
      'client.delete',
      { client: 'Orrin & Vale' },
      {
        left: 'projectSwitcher.delete-client.orrin',
        press: [],
        changes: ['clients orrin: archived = 1', 'projects orrin-lamps: archived = 1'],
      },
    ],
    ['project.switch', { project: 'Shades' }, { changes: ['active_context singleton: project_id = shades'] }],
    ['projectSwitcher.default-workspace', {}, { changes: ['active_context singleton: project_id = null'] }],

    ['agents.view', {}, { reads: ['Ada', 'Adam'] }],
    ['agentFiles.view', {}, { reads: ['Ada', 'Adam'] }],
    [
      'agent.create',
      { name: 'Eva', role: 'Buyer', department: 'Marketing' },
      {
        changes: [
          '+ agents “Eva”',
          ...['Knowledge', 'Learn Log', 'Skills', 'Soul'].map(file => `+ # ${file} — Eva`),
        ],
      },
    ],
    ['app.spawn', {}, { shows: 'wizard.agent.name' }],
    ['agent.edit', { agent: 'Adam' }, { left: 'wizard.agent.name', reads: ['"readStateAfter":"Adam"'] }],
    ['agent.read', { agent: 'Ada' }, { reads: ['The contents of Soul.md for Ada:'] }],
    [
      'agent.readFile',
      { agent: 'Adam', file: 'Knowledge.md' },
      { reads: ['The contents of Knowledge.md for Adam:'] },
    ],
    [
      'agent.assignProject',
      { agent: 'Ada', project: 'Shades' },
      { changes: ['+ agent_project_assignments Ada shades'] },
    ],
    ['trust.readEvidence', { agent: 'Adam' }, { reads: ['Trust in Adam: Autonomous'] }],
    [
      'agent.curate',
      { agentName: 'Adam', content: 'The shop closes at six.' },
      {
        changes: [
          '# Knowledge — Adam: + - The shop closes at six.',
          '# Knowledge — Adam: +   _(via Chief, #)_',
        ],
      },
    ],
    [
      'agent.delete',
      { agent: 'Eva' },
      { left: 'settings.delete.', press: ['….confirm'], changes: ['- agents “Eva”'] },
    ],

    ['conversations.view', {}, { reads: ['Mornings', 'Evenings'] }],
    [
      'conversation.rename',
      { conversation: 'Mornings', title: 'Dawn' },
      { changes: ['chief_sessions dawn: title = Dawn'] },
    ],
    [
      'conversation.delete',
      { conversation: 'Evenings' },
      {
        left: 'conversationLog.delete-confirm',
        press: [],
        changes: ['- chief_conversations said-dusk', '- chief_sessions dusk'],
      },
    ],

    ['memory.view', {}, { reads: ['Prices in May'] }],
    ['memory.search', { query: 'May' }, { reads: ['Prices in May'] }],
    ['memory.read', { note: 'Prices' }, { reads: ['A lamp is 40 euros'] }],
    [
      'memory.write',
      { title: 'News', text: 'The shop opens' },
      { changes: ['+ file memory/vault/#_rhea_news-the-shop-opens.md'] },
    ],
    [
      'memory.delete',
      { note: 'Prices in May' },
      {
        left: 'app.delete',
        press: ['app.delete.confirm'],
        changes: ['- file memory/vault/#_ada_prices-in-may.md'],
      },
    ],
    ['profile.view', {}, { reads: ['User Profile'] }],
    [
      'profile.update',
      { fact: 'Lives in Bremen' },
      {
        changes: [
          '# User — Kaelo: + - Lives in Bremen (noted #)',
          '# User — Kaelo: + ## Recorded facts (stated by the user, via profile.update)',
        ],
      },
    ],
    [
      'profile.update',
      { fact: 'Lives in Kiel', noLongerTrue: 'Lives in Bremen' },
      {
        changes: [
          '# User — Kaelo: + - Lives in Kiel (noted #)',
          '# User — Kaelo: - - Lives in Bremen (noted #)',
        ],
      },
    ],
    [
      'anomaly.resolve',
      { flag: 'Lamps are green' },
      { changes: ['agent_anomaly_flags green: status = resolved'] },
    ],

    ['providers.view', {}, { reads: ['Ollama in the shop'] }],
    ['provider.test', { provider: 'Ollama' }, { reads: ['"text":"ONLINE"'] }],
    ['provider.add', {}, { left: 'settings.api-key' }],
    [
      'provider.remove',
      { provider: 'Ollama in the shop' },
      {
        left: 'settings.remove-4',
        press: ['….confirm'],
        changes: ['- provider_configs “Ollama in the shop”'],
      },
    ],
    ['connections.view', {}, { reads: ['Zoom of the shop'] }],
    [
      'connection.test',
      { connection: 'Zoom of the shop' },
      { refused: 'No credentials stored. Configure credentials first.' },
    ],
    [
      'connection.remove',
      { connection: 'Zoom' },
      { left: 'settings.remove-2.zoom', press: ['….confirm'], changes: ['- platform_credentials zoom'] },
    ],
    ['workspaces.view', {}, { reads: ['Shop of Ben'] }],
    ['workspace.switch', { workspace: 'Shop' }, { left: 'settings.switch-relaunches.' }],
    [
      'workspace.removeFromRegistry',
      { workspace: 'Shop' },
      { left: 'settings.remove-from-registry.', press: ['settings.workspace-question.confirm'] },
    ],
    ['workspace.removeFromRegistry', { workspace: 'Shop' }, { refused: "No workspace named 'Shop' exists" }],
    ['workspace.destroy', { workspace: 'Default' }, { refused: 'That workspace is the active one' }],
    ['workspace.destroy', { workspace: 'Shop of Ben' }, { left: 'settings.destroy-files.' }],
    ['governance.view', {}, { reads: ['COMPUTER USE'] }],
    ['activity.view', {}, { reads: ['Activity Log'] }],
    ['dashboard.view', {}, { reads: ['Adam'] }],
    ['events.view', {}, { reads: ['Agent added'] }],
    ['app.events-clear', {}, { left: 'app.events-clear' }],
    ['meeting.start', {}, { shows: 'chief.meeting-title' }],
    [
      'meeting.cancelJoin',
      { eventId: 'Supplier call' },
      { changes: ['armed_joins join-call: status = cancelled'] },
    ],
    ['wake.disarm', {}, { reads: ['"armed":false'] }],
  ],

  work: [
    ['telemetry.view', {}, { reads: ['Count the lamps of shop 1\n', 'Count the lamps of shop 100\n'] }],
    ['task.read', { task: 'shop 7' }, { reads: ['Count the lamps of shop 7'] }],
    ['task.read', { task: 'lamps in shop 7' }, { refused: 'The nearest: count-7 “' }],
    [
      'task.flag',
      { task: 'lamps of shop 8', reason: 'Two are missing' },
      {
        changes: [
          'tasks count-8: flag_reason = Two are missing',
          'tasks count-8: flagged = 1',
          '+ file memory/vault/#_ada_correction_count-the-lamps-of.md',
          ...LESSON,
        ],
      },
    ],
    ['task.openInFinder', { task: 'Film the window of shop 2' }, { outside: 'shop-2.mp4' }],
    [
      'task.softDelete',
      { task: 'Count the lamps of shop 9' },
      { left: 'app.del.count-9', press: ['….confirm'], changes: ['tasks count-9: status = deleted'] },
    ],
    [
      'task.restore',
      { task: 'Paint shop 2 black' },
      { changes: ['tasks mistake-2: status = done', 'tasks mistake-2: deleted_at = null'] },
    ],
    [
      'task.purge',
      { task: 'Paint shop 1 black' },
      { left: 'app.purge.mistake-1', press: ['….confirm'], changes: ['- tasks mistake-1'] },
    ],
    [
      'task.dispatch',
      { request: 'Dust the lamps', agent: 'Adam' },
      { changes: ['+ tasks “Dust the lamps”', 'agents “Adam”: status = running'] },
    ],
    [
      'task.dispatch',
      { request: 'Dust the lamps twice', agent: 'Ada' },
      { changes: ['+ tasks “Dust the lamps twice”', 'agents “Ada”: status = running'] },
    ],
    [
      'task.cancel',
      { task: 'Dust the lamps' },
      { changes: ['tasks “Dust the lamps”: status = cancelled', 'agents “Adam”: status = idle'] },
    ],

    ['workflow.view', {}, { reads: ['Answer enquiries again'] }],
    ['workflow.read', { workflow: 'Weekly report' }, { refused: 'fits more than one workflow' }],
    [
      'workflow.read',
      { workflow: 'report-2' },
      {
        reads: [
          'A run begins with:\n1. Count the lamps\n',
          'Its whole instruction:\nIs it enough?\nWith “No”, it leads to step\n3. Order lamps\n',
        ],
      },
    ],
    [
      'workflow.select',
      { workflow: 'report-2' },
      {
        reads: [
          '"workflows.selected.report-2","status":"done","readStateAfter":{"present":true,"selected":true',
        ],
      },
    ],
    [
      'workflow.selectNode',
      { workflow: 'report-1', stepId: 'Order lamps' },
      { shows: 'workflows.what-should-this-agent-do' },
    ],
    ['workflow.createBlank', {}, { shows: 'workflows.workflow-name' }],
    [
      'workflow.addStep',
      { workflow: 'report-1' },
      {
        changes: ['+ workflow_steps “Action 4”'],
        reads: ['A run begins with:\n1. Count the lamps\nAll steps', 'Not connected, so it doesn’t run.'],
      },
    ],
    [
      'workflow.connectSteps',
      { workflow: 'report-1', fromStep: 'Order lamps', toStep: 'Action 4' },
      {
        changes: ['+ workflow_step_edges “”', 'workflow_steps “Action 4”: comes_from = null'],
        reads: ['4. Action 4'],
      },
    ],
    [
      'workflow.disconnectSteps',
      { workflow: 'report-1', fromStep: 'Order lamps', toStep: 'Action 4' },
      { changes: ['- workflow_step_edges “”', 'workflow_steps “Action 4”: comes_from = nowhere'] },
    ],
    [
      'workflow.moveNode',
      { workflow: 'report-1', stepId: 'Order lamps', x: 40, y: 400 },
      { changes: ['workflow_steps report-1-3: canvas_x = 40', 'workflow_steps report-1-3: canvas_y = 400'] },
    ],
    [
      'workflow.updateStep',
      { workflow: 'report-2', stepId: 'Order lamps', instruction: 'Order ten' },
      { changes: ['workflow_steps report-2-3: instruction_template = Order ten'] },
    ],
    [
      'workflow.deleteStep',
      { workflow: 'report-2', stepId: 'Order lamps' },
      {
        left: 'workflows.delete',
        press: ['….confirm'],
        changes: ['- workflow_steps report-2-3', 'workflow_step_edges report-2-yes: to_step_id = null'],
      },
    ],
    [
      'workflow.updateEdge',
      { workflow: 'report-1', stepId: 'Is it enough?' },
      { left: 'workflows.branch-label-e-g-yes' },
    ],
    [
      'workflow.schedule',
      { workflow: 'report-1', mode: 'weekly', day: 'Fri', time: '8:30' },
      {
        changes: [
          'workflows report-1: schedule_cron = weekly 5 08:30',
          'workflows report-1: trigger_type = scheduled',
        ],
      },
    ],
    [
      'workflow.clearExternalTrigger',
      { workflow: 'report-1' },
      { changes: ['workflows report-1: schedule_cron = null', 'workflows report-1: trigger_type = manual'] },
    ],
    ['workflow.setExternalTrigger', { workflow: 'report-1' }, { left: 'workflows.save' }],
    ['workflow.pollNow', { workflow: 'report-1' }, { shows: 'workflows.poll-now' }],
    [
      'workflow.update',
      { workflow: 'report-2', name: 'Monthly report' },
      { changes: ['workflows report-2: name = Monthly report'] },
    ],
    [
      'workflow.runNow',
      { workflow: 'Offer' },
      { changes: ['+ workflow_runs “”', '+ tasks “Count the lamps”'] },
    ],
    ['workflow.approveStep', { workflow: 'mail-4' }, { refused: 'Several steps that wait fit' }],
    [
      'workflow.approveStep',
      { workflow: 'mail-1' },
      {
        changes: [
          '+ trust_evidence_log “workflow_step_approval”',
          'agents “Ben”: status = running',
          'tasks “Write mail-1”: status = running',
          'workflow_runs “”: pending_task_id = null',
          'workflow_runs “”: status = running',
        ],
      },
    ],
    [
      'workflow.skipStep',
      { workflow: 'mail-2', step: 'Write mail-2' },
      {
        changes: [
          '+ trust_evidence_log “workflow_step_approval”',
          'tasks “Write mail-2”: status = cancelled',
          'workflow_runs “”: pending_task_id = null',
          'workflow_runs “”: status = completed',
        ],
      },
    ],
    [
      'workflow.cancelRun',
      { workflow: 'mail-3' },
      {
        changes: [
          '+ trust_evidence_log “workflow_step_approval”',
          'tasks “Write mail-3”: error = Run cancelled by operator',
          'tasks “Write mail-3”: status = cancelled',
          'workflow_runs “”: pending_task_id = null',
          'workflow_runs “”: remark = Run cancelled by operator',
          'workflow_runs “”: status = failed',
        ],
      },
    ],
    [
      'workflow.overrideBranch',
      { workflow: 'Choose a lamp', branch: 'no' },
      {
        changes: [
          '+ file memory/vault/#_ben_correction_is-it-red.md',
          '+ tasks “Say No”',
          '+ trust_evidence_log “workflow_step_approval”',
          'tasks “Is it red?”: status = done',
          'workflow_runs “”: current_step_order = 3',
          'workflow_runs “”: pending_decision_branch = null',
        ],
      },
    ],
    [
      'workflow.activate',
      { workflow: 'Answer enquiries' },
      { changes: ['workflows draft-1: status = active'] },
    ],
    [
      'workflow.discardDraft',
      { workflow: 'Answer enquiries again' },
      {
        left: 'workflows.discard',
        press: ['….confirm'],
        changes: [
          '- workflows draft-2',
          ...['begin', 'yes'].map(edge => `- workflow_step_edges draft-2-${edge}`),
          ...[1, 2, 3].map(step => `- workflow_steps draft-2-${step}`),
        ],
      },
    ],
    [
      'workflow.delete',
      { workflow: 'report-1' },
      {
        left: 'workflows.delete-3',
        press: ['….confirm'],
        changes: [
          '- workflows report-1',
          '- workflow_steps “Action 4”',
          ...['begin', 'yes'].map(edge => `- workflow_step_edges report-1-${edge}`),
          ...[1, 2, 3].map(step => `- workflow_steps report-1-${step}`),
        ],
      },
    ],
    ['workflow.generate', { description: 'Answer each mail' }, { shows: 'workflows.close-generator' }],
    ['workflow.delete', { workflow: 'report-2' }, { refused: '“Generate Workflow” is open above it' }],
    [
      'workflow.generate',
      { description: 'Answer twice' },
      { refused: '“Generate Workflow” is open above it' },
    ],
  ],

  learning: [
    ['teach.view', {}, { reads: ['Candles for shops'] }],
    ['approvals.view', {}, { reads: ['Candles for shops'] }],
    ['curriculum.read', { curriculum: 'Tables' }, { refused: 'fits more than one curriculum' }],
    ['curriculum.read', { curriculum: 'quizzed-1' }, { reads: ['Ada has passed the quiz.'] }],
    ['curriculum.source', { agent: 'Adam', domain: 'Glue' }, { changes: ['+ lesson sourcing on Glue'] }],
    ['curriculum.runModule', { curriculum: 'begun-1' }, { changes: ['+ lesson digest of begun-1'] }],
    [
      'curriculum.runScenarios',
      { curriculum: 'quizzed-1' },
      { changes: ['+ lesson assessment of quizzed-1'] },
    ],
    [
      'curriculum.runRemediation',
      { curriculum: 'flunked-1' },
      { changes: ['+ lesson remediation of flunked-1'] },
    ],
    [
      'curriculum.declareModuleNotRun',
      { curriculum: 'begun-2', reason: 'No page' },
      { refused: 'No module of that curriculum was studied yet.' },
    ],
    [
      'curriculum.declareModuleNotRun',
      { curriculum: 'flunked-2', reason: 'No page' },
      {
        left: 'teach.declare-not-run',
        press: [],
        changes: ['+ curriculum_module_runs “”', '+ trust_evidence_log “curriculum-module-not-run”'],
      },
    ],
    ['curriculum.graduate', { curriculum: 'begun-2' }, { refused: 'Not settled yet: “Basics”' }],
    [
      'curriculum.graduate',
      { curriculum: 'examined-2' },
      {
        left: 'teach.graduate',
        press: [],
        changes: [
          '+ curriculum_graduations “”',
          '+ pending_approvals “”',
          '+ trust_evidence_log “curriculum-graduation”',
          'curricula examined-2: status = graduated',
        ],
      },
    ],
    [
      'curriculum.authorSkill',
      { curriculum: 'graduated-2' },
      { left: 'teach.author-skill', press: [], changes: ['+ lesson skill of graduated-2'] },
    ],
    [
      'curriculum.ratify',
      { curriculum: 'chairs' },
      {
        left: 'curriculumGate.ratify.proposed-2',
        press: [],
        changes: ['+ trust_evidence_log “curriculum-ratify”', 'curricula proposed-2: status = ratified'],
      },
    ],
    [
      'curriculum.reject',
      { curriculum: 'tables', reason: 'We sell none' },
      {
        left: 'curriculumGate.reject.proposed-1',
        press: [],
        changes: [
          '+ trust_evidence_log “curriculum-reject”',
          'curricula proposed-1: rejection_reason = We sell none',
          'curricula proposed-1: status = rejected',
        ],
      },
    ],
    [
      'curriculum.decideFailure',
      { module: 'tables', choice: 'retrain-whole-curriculum' },
      {
        left: 'failureChoice.retrain-whole-curriculum.run-failed-1',
        press: [],
        changes: [
          '+ trust_evidence_log “curriculum-failure-choice”',
          'curriculum_module_runs run-failed-1: status = superseded (retrain-all ordered; was: failed criterion Colour)',
        ],
      },
    ],
    ['spotcheck.submit', { check: 'tables' }, { left: 'spotCheck.submit-my-scores.check-1' }],
    [
      'trust.resolve',
      { proposal: 'tables', decision: 'decline' },
      {
        left: 'trustProposal.decline.graduated-1',
        press: [],
        changes: ['+ trust_evidence_log “graduation-trust-proposal”'],
      },
    ],
    [
      'search_skills',
      { query: 'captions', agent: 'Adam' },
      {
        changes: [
          '+ chief_conversations “I\'ve put 1 skill candidate for "captions" in Approvals (tria”',
          '+ chief_sessions a-conversation',
          '+ pending_approvals “”',
          '+ skill_acquisition_sets “”',
        ],
      },
    ],
    ['skill.install', { acquisition: 'alt texts' }, { left: 'skillAcq.install-all.' }],
    ['skill.dismiss', { acquisition: 'alt texts in French' }, {}],
    ['skill.dismiss', { acquisition: 'alt texts in French' }, { refused: 'No skill acquisition named' }],
    ['skillAcq.ctrl', { acquisition: 'slogans' }, { changes: ['+ lesson sourcing on slogans'] }],
    ['skill.read', { skill: 'captions' }, { reads: ['How to write captions'] }],
    ['skill.uninstall', { skill: 'captions' }, { refused: 'captions of Adam “captions”' }],
    [
      'skill.uninstall',
      { skill: 'captions of Adam' },
      {
        left: 'skillLib.uninstall.captions of Adam',
        press: ['….confirm'],
        changes: [
          '+ trust_evidence_log “skill-uninstall”',
          '- file memory/agent-self/#/skills/local-folder/unknown/captions/manifest.json',
          '- installed_skills captions of Adam',
        ],
      },
    ],
  ],

  controls: [
    ['app.toggle-show-user-menu', {}, { shows: 'app.user-menu-settings' }],
    ['app.openSettings', {}, { shows: 'settings.close' }],
    ['settings.close', {}, { hides: 'settings.close' }],
    ['chief.conversations', {}, { shows: 'conversationLog.rename.dawn' }],
    ['chief.new-conversation', {}, { shows: 'chief.tab.t1' }],
    ['chief.tab.t0', {}, {}],
    ['chief.ctrl', {}, {}],
    ['app.play-click-3.telemetry', {}, { shows: 'app.play-click.all' }],
    ['app.play-click-3.memory', {}, { shows: 'app.new-note' }],
    ['app.play-click-3.workspace', {}, { shows: 'app.open-in-finder-2' }],
    ['app.play-click-3.dashboard', {}, { shows: 'app.open-console' }],
    ['app.play-click-3.workflows', {}, { shows: 'workflows.toggle-creating' }],
    ['app.play-click-3.events', {}, { shows: 'app.events-clear' }],
    ['app.play-click-3.approvals', {}, { shows: 'approvals.refresh' }],
    ['app.play-click-3.teach', {}, { shows: 'teach.source' }],
    ['projectSwitcher.toggle-open', {}, { shows: 'projectSwitcher.default-workspace' }],

    ['app.play-click.running', {}, { hides: 'app.del.count-99' }],
    ['app.play-click.done', {}, { shows: 'app.del.count-99' }],
    ['app.play-click.error', {}, { shows: 'app.del.count-80' }],
    ['telemetry.view', {}, { reads: ['Tasks, only those under “Failed”'] }],
    ['app.play-click.deleted', {}, { shows: 'app.restore.mistake-1' }],
    ['app.play-click.all', {}, { shows: 'app.del.count-100' }],
    ['app.secondary-tab-3', {}, {}],
    [
      'app.dispatch-a-task-to-your-agents-shi',
      { value: 'Dust' },
      { refused: 'The user has begun to write something else there' },
    ],
    ['app.play-click-2', {}, { refused: 'The user has written that request.' }],
    ['app.optimize-prompt-with-ai-magic-wand', {}, { refused: 'The user has written that request.' }],
    ['app.output-type', { value: 'video' }, { reads: ['"label":"Video"'] }],
    ['app.output-type', { value: 'text' }, { reads: ['"label":"Text"'] }],
    ['app.dispatch-agent', { value: 'Adam' }, { reads: ['"label":"Adam"'] }],
    ['app.dispatch-provider', { value: 'Ollama in the shop' }, { reads: ['"label":"Ollama in the shop"'] }],
    ['app.dispatch-model', { value: 'llama3.2:latest' }, { reads: ['"label":"llama3.2:latest"'] }],
    ['app.provider', {}, { shows: 'settings.add-provider-2' }],

    ['app.secondary-tab', {}, { shows: 'app.selected.2026-03-05_ada_prices' }],
    ['app.new-note', {}, { shows: 'app.note-body' }],
    ['app.finder-3', {}, { outside: 'memory' }],
    ['app.search-notes', { value: 'May' }, { shows: 'app.selected.2026-03-05_ada_prices-in-may' }],
    ['app.open-in-finder-2', {}, { outside: '/DuvevOV' }],
    ['app.open-console', {}, { reads: ['"app.open-console","status":"done"'] }],
    ['workflows.generate-a-workflow-from-descripti', {}, { shows: 'workflows.gen-description' }],
    ['workflows.toggle-creating', {}, { shows: 'workflows.workflow-name' }],
    ['approvals.toggle-show-resolved', {}, { reads: ['"text":"Hide resolved"'] }],
    ['approvals.refresh', {}, {}],
    ['teach.agent', { value: 'Adam' }, { reads: ['"label":"Adam"'] }],
    ['teach.domain', { value: 'Glue' }, { refused: 'The user has begun to write something else there' }],
    ['teach.source', {}, { refused: 'The user has begun to write something else there' }],

    ['settings.providers', {}, { shows: 'settings.add-provider-2' }],
    ['settings.tab.agents', {}, { shows: 'settings.agents.newAgent' }],
    ['settings.skills', {}, { shows: 'skillLib.view.caption-texts' }],
    ['settings.connections', {}, { shows: 'settings.test.zoom' }],
    ['settings.memory', {}, { shows: 'settings.resolve.green' }],
    ['settings.security', {}, { shows: 'settings.toggle-auto-update' }],
    ['settings.sound', {}, { shows: 'settings.wand-enabled' }],
    ['settings.backup', {}, { shows: 'settings.backup-now' }],
    ['settings.governance', {}, { shows: 'settings.generate-report' }],
    ['settings.system-agents', {}, { shows: 'settings.edit-config' }],
    ['settings.control', {}, { shows: 'settings.save-config' }],
    ['chief.tab.close.t0', {}, { hides: 'chief.tab.t0' }],
  ],

  outside: [
    ['web.read', { urls: ['http://news.example/'] }, { reads: ['Lamps cost 12 today.'] }],
    ['web.search', { query: 'lamps' }, { reads: ['http://news.example/'], outside: 'q=lamps' }],
    ['web.open', { urls: ['http://news.example/'] }, { outside: 'http://news.example/' }],
    ['browser.readPage', {}, { reads: ['Three lamps wait for an address.'] }],
    ['browser.snapshot', {}, { reads: ['Your name'] }],
    ['browser.interact', { ref: 0, action: 'type', text: 'Ada', expect: 'Your name' }, {}],
    ['browser.interact', { ref: 1, action: 'click', expect: 'Save' }, { outside: 'saved for Ada' }],
    [
      'connection.test',
      { connection: 'Google' },
      { changes: ['platform_credentials “Google”: is_valid = 1'] },
    ],
    ['calendar.meetings', { from: '2999-03-05' }, { reads: ['Lamp fair'] }],
    [
      'meeting.armJoin',
      {
        eventId: 'fair',
        title: 'Lamp fair',
        startsAt: '2999-03-06T09:00',
        endsAt: '2999-03-06T10:00',
        mode: 'virtual',
      },
      {
        changes: [
          'armed_joins join-fair: calendar_id = #',
          `armed_joins join-fair: ends_at = ${new Date('2999-03-06T10:00').toISOString()}`,
          `armed_joins join-fair: event_starts_at = ${new Date('2999-03-05T09:00').toISOString()}`,
          `armed_joins join-fair: starts_at = ${new Date('2999-03-06T09:00').toISOString()}`,
        ],
      },
    ],
  ],
} as const satisfies Readonly<Record<string, readonly Row[]>>

/** What needs a companion program or a model that works on the screen, and the story that has both. */
export const ELSEWHERE = {
  'native.snapshot': 'otherApps.test.ts',
  'native.interact': 'otherApps.test.ts',
  computer_use_task: 'computerUse.test.ts',
  'cu.approveStart': 'computerUse.test.ts',
  'cu.steer': 'computerUse.test.ts',
  'cu.resume': 'computerUse.test.ts',
  'cu.stop': 'computerUse.test.ts',
} as const
