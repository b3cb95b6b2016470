-- The tables of a workspace of version 0.9.7, for schema.test.ts: users have such workspaces, and every later version
-- has to open them. So nothing here is ever renewed. A column that comes later is added by the code, with addColumns.
-- A table that comes later can join them, as it was when a version first had it.

CREATE TABLE workspaces (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  path TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE workspace_config (
  workspace_id TEXT PRIMARY KEY,
  workspace_name TEXT NOT NULL,
  workspace_path TEXT NOT NULL,
  theme TEXT NOT NULL DEFAULT 'dark',
  default_provider_id TEXT,
  default_model TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE users (
  id TEXT PRIMARY KEY,
  username TEXT NOT NULL UNIQUE,
  display_name TEXT NOT NULL,
  password_hash TEXT NOT NULL,
  salt TEXT NOT NULL,
  created_at TEXT NOT NULL,
  last_login_at TEXT,
  touchid_enabled INTEGER NOT NULL DEFAULT 0,
  biometric_unlock_enabled INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE app_prefs (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE agents (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  name TEXT NOT NULL,
  icon TEXT NOT NULL DEFAULT '🤖',
  color TEXT NOT NULL DEFAULT '#6366f1',
  role_data TEXT NOT NULL DEFAULT '{}',
  profile_data TEXT NOT NULL DEFAULT '{}',
  ai_permissions TEXT NOT NULL DEFAULT '{}',
  app_permissions TEXT NOT NULL DEFAULT '[]',
  system_prompt TEXT NOT NULL DEFAULT '',
  status TEXT NOT NULL DEFAULT 'idle',
  meta TEXT NOT NULL DEFAULT '{}',
  web_platform_permissions TEXT NOT NULL DEFAULT '[]',
  trust_mode TEXT DEFAULT 'supervised',
  tasks_completed INTEGER DEFAULT 0,
  tasks_approved INTEGER DEFAULT 0,
  tasks_revised INTEGER DEFAULT 0,
  tasks_rejected INTEGER DEFAULT 0,
  trust_suggestion TEXT DEFAULT NULL,
  trust_suggested_at TEXT DEFAULT NULL,
  tasks_rejected_wrong_intent INTEGER DEFAULT 0,
  tasks_rejected_workflow_skip INTEGER DEFAULT 0,
  tasks_rejected_quality INTEGER DEFAULT 0,
  privileged_roles TEXT DEFAULT NULL
);

CREATE TABLE memory_manager_config (
  id TEXT PRIMARY KEY DEFAULT 'singleton',
  agent_name TEXT NOT NULL DEFAULT 'Dadoz',
  personality TEXT NOT NULL DEFAULT 'concise',
  memory_policy TEXT NOT NULL DEFAULT 'Never store credentials. Always tag by agent and topic. Write summaries a non-technical user can understand.',
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  onboarding_complete INTEGER DEFAULT 0
);

CREATE TABLE agent_anomaly_flags (
  id TEXT PRIMARY KEY,
  source_agent_id TEXT NOT NULL,
  target_agent_id TEXT NOT NULL,
  flagged_entry TEXT NOT NULL,
  reason TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'open',
  created_at TEXT NOT NULL
);

CREATE TABLE agent_outcomes (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  task_id TEXT,
  task_text TEXT,
  outcome TEXT NOT NULL,
  rejection_category TEXT,
  note TEXT,
  created_at TEXT NOT NULL
);

CREATE TABLE clients (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  color TEXT DEFAULT '#7c6af7',
  notes TEXT,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  archived INTEGER DEFAULT 0
);

CREATE TABLE projects (
  id TEXT PRIMARY KEY,
  client_id TEXT REFERENCES clients (id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  description TEXT,
  color TEXT DEFAULT '#4a9eff',
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  archived INTEGER DEFAULT 0
);

CREATE TABLE agent_project_assignments (
  agent_id TEXT NOT NULL,
  project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
  assigned_at TEXT DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (agent_id, project_id)
);

CREATE TABLE active_context (
  id TEXT PRIMARY KEY DEFAULT 'singleton',
  project_id TEXT REFERENCES projects (id) ON DELETE SET NULL,
  updated_at TEXT DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE tasks (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  text TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  agent_id TEXT NOT NULL,
  agent_name TEXT NOT NULL,
  agent_color TEXT NOT NULL DEFAULT '#6366f1',
  result TEXT NOT NULL DEFAULT '',
  error TEXT,
  pipeline TEXT,
  created_at TEXT NOT NULL,
  started_at TEXT,
  completed_at TEXT,
  meta TEXT NOT NULL DEFAULT '{}',
  artifact_path TEXT,
  project_id TEXT REFERENCES projects (id) ON DELETE SET NULL,
  deleted_at TEXT,
  flagged INTEGER NOT NULL DEFAULT 0,
  flag_reason TEXT,
  workflow_run_id TEXT,
  workflow_step_order INTEGER
);

CREATE TABLE memory_entries (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  key TEXT NOT NULL,
  value TEXT NOT NULL,
  value_type TEXT NOT NULL DEFAULT 'string',
  scope TEXT NOT NULL DEFAULT 'global',
  agent_id TEXT,
  tags TEXT NOT NULL DEFAULT '[]',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (workspace_id, key, scope, agent_id)
);

CREATE TABLE app_events (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  type TEXT NOT NULL,
  payload TEXT NOT NULL DEFAULT '{}',
  timestamp TEXT NOT NULL
);

CREATE TABLE workflows (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'active',
  trigger_type TEXT NOT NULL DEFAULT 'manual',
  schedule_cron TEXT,
  next_run_at TEXT,
  connector_account_id TEXT,
  connector_config TEXT,
  generation_brief TEXT,
  source TEXT NOT NULL DEFAULT 'manual',
  forked_from_workflow_id TEXT
);

CREATE TABLE workflow_steps (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
  step_order INTEGER NOT NULL,
  agent_id TEXT NOT NULL,
  instruction_template TEXT NOT NULL,
  output_type TEXT NOT NULL DEFAULT 'Text',
  node_type TEXT NOT NULL DEFAULT 'action',
  store_to_memory INTEGER NOT NULL DEFAULT 0,
  canvas_x REAL,
  canvas_y REAL,
  name TEXT NOT NULL DEFAULT '',
  join_mode TEXT NOT NULL DEFAULT 'all',
  step_config TEXT,
  agent_suggested INTEGER NOT NULL DEFAULT 0,
  capability_suggested INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE workflow_runs (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
  started_at TEXT NOT NULL,
  completed_at TEXT,
  status TEXT NOT NULL DEFAULT 'running',
  triggered_by TEXT NOT NULL DEFAULT 'manual',
  current_step_order INTEGER,
  pending_task_id TEXT,
  pending_decision_branch TEXT,
  trigger_context TEXT
);

CREATE TABLE workflow_step_edges (
  id TEXT PRIMARY KEY,
  from_step_id TEXT NOT NULL REFERENCES workflow_steps (id) ON DELETE CASCADE,
  to_step_id TEXT REFERENCES workflow_steps (id) ON DELETE SET NULL,
  to_workflow_id TEXT REFERENCES workflows (id) ON DELETE SET NULL,
  branch_label TEXT
);

CREATE TABLE connector_seen_events (
  id TEXT PRIMARY KEY,
  workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
  event_id TEXT NOT NULL,
  seen_at TEXT NOT NULL,
  UNIQUE (workflow_id, event_id)
);

CREATE TABLE connector_watches (
  workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
  source TEXT NOT NULL,
  began_at TEXT NOT NULL,
  checked_at TEXT NOT NULL,
  PRIMARY KEY (workflow_id, source)
);

CREATE TABLE workflow_join_state (
  run_id TEXT NOT NULL REFERENCES workflow_runs (id) ON DELETE CASCADE,
  step_id TEXT NOT NULL,
  parent_step_id TEXT NOT NULL,
  result TEXT NOT NULL DEFAULT '',
  recorded_at TEXT NOT NULL,
  PRIMARY KEY (run_id, step_id, parent_step_id)
);

CREATE TABLE sheets_trigger_snapshots (
  workflow_id TEXT PRIMARY KEY,
  spreadsheet_id TEXT NOT NULL,
  sheet_range TEXT NOT NULL,
  last_row_count INTEGER NOT NULL DEFAULT 0,
  last_rows_json TEXT NOT NULL DEFAULT '[]',
  last_checked_at TEXT NOT NULL
);

CREATE TABLE provider_configs (
  id TEXT PRIMARY KEY,
  vendor TEXT NOT NULL,
  name TEXT NOT NULL,
  type TEXT NOT NULL DEFAULT 'cloud',
  base_url TEXT,
  default_model TEXT NOT NULL DEFAULT '',
  enabled INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  rank INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE platform_credentials (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  platform_id TEXT NOT NULL,
  platform_name TEXT NOT NULL,
  platform_icon TEXT NOT NULL DEFAULT '🔗',
  category TEXT NOT NULL DEFAULT 'custom',
  auth_type TEXT NOT NULL,
  alias TEXT NOT NULL,
  mcp_server_url TEXT,
  custom_base_url TEXT,
  has_credentials INTEGER NOT NULL DEFAULT 0,
  is_valid INTEGER,
  created_at TEXT NOT NULL,
  last_tested_at TEXT,
  mcp_verified INTEGER NOT NULL DEFAULT 0,
  mcp_verified_at TEXT
);

CREATE TABLE platform_mcp_endpoints (
  id TEXT PRIMARY KEY,
  credential_id TEXT NOT NULL REFERENCES platform_credentials (id) ON DELETE CASCADE,
  product_id TEXT NOT NULL,
  mcp_server_url TEXT NOT NULL,
  mcp_verified INTEGER NOT NULL DEFAULT 0,
  mcp_verified_at TEXT,
  tool_count INTEGER,
  mcp_tier_confirmed TEXT NOT NULL DEFAULT 'unknown',
  UNIQUE (credential_id, product_id)
);

CREATE TABLE policies (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  title TEXT NOT NULL,
  scope TEXT NOT NULL DEFAULT '{}',
  content TEXT NOT NULL DEFAULT '{}',
  pros TEXT NOT NULL DEFAULT '[]',
  cons TEXT NOT NULL DEFAULT '[]',
  safest_path TEXT NOT NULL DEFAULT '',
  status TEXT NOT NULL DEFAULT 'proposed',
  proposed_at TEXT NOT NULL,
  ratified_at TEXT,
  revoked_at TEXT,
  proposed_by TEXT NOT NULL DEFAULT 'user',
  created_at TEXT NOT NULL
);

CREATE TABLE policy_audit (
  id TEXT PRIMARY KEY,
  policy_id TEXT NOT NULL,
  event_type TEXT NOT NULL,
  actor TEXT NOT NULL,
  content TEXT NOT NULL,
  policy_snapshot TEXT,
  created_at TEXT NOT NULL
);

CREATE TABLE trust_evidence_log (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  action_category TEXT NOT NULL,
  platform_id TEXT,
  capability_id TEXT,
  agent_id TEXT,
  decision TEXT NOT NULL,
  context TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL
);

CREATE TABLE cu_class_grants (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  action_class TEXT NOT NULL,
  target_app TEXT NOT NULL,
  granted_at TEXT NOT NULL,
  granted_task_id TEXT,
  revoked_at TEXT
);

CREATE TABLE declined_promotions (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  action_category TEXT NOT NULL,
  reason TEXT NOT NULL,
  declined_at TEXT NOT NULL
);

CREATE TABLE system_findings (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  producer TEXT NOT NULL,
  kind TEXT NOT NULL,
  title TEXT NOT NULL,
  content_structured TEXT NOT NULL DEFAULT '{}',
  content_md TEXT NOT NULL,
  immutable INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'open',
  surfaced_at TEXT,
  created_at TEXT NOT NULL
);

CREATE TABLE capability_query_log (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  chief_agent_id TEXT NOT NULL,
  user_request TEXT NOT NULL,
  query_intent TEXT NOT NULL,
  top_record_ids TEXT NOT NULL DEFAULT '[]',
  top_record_titles TEXT NOT NULL DEFAULT '[]',
  timestamp TEXT NOT NULL
);

CREATE TABLE chief_config (
  id TEXT PRIMARY KEY DEFAULT 'singleton',
  agent_id TEXT,
  agent_name TEXT NOT NULL DEFAULT '',
  personality TEXT NOT NULL DEFAULT 'warm',
  seed_answers TEXT NOT NULL DEFAULT '{}',
  onboarding_complete INTEGER DEFAULT 0,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  in_app_control INTEGER NOT NULL DEFAULT 1
);

CREATE TABLE chief_conversations (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  created_at TEXT NOT NULL,
  input_mode TEXT NOT NULL DEFAULT 'text',
  actions_json TEXT,
  event_json TEXT
);

CREATE TABLE chief_sessions (
  id TEXT PRIMARY KEY,
  title TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  archived INTEGER NOT NULL DEFAULT 0,
  project_id TEXT
);

CREATE TABLE hr_config (
  id TEXT PRIMARY KEY DEFAULT 'singleton',
  agent_id TEXT,
  agent_name TEXT NOT NULL DEFAULT '',
  onboarding_complete INTEGER DEFAULT 0,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE command_audit_log (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  command TEXT NOT NULL,
  cwd TEXT NOT NULL,
  classification TEXT NOT NULL,
  outcome TEXT NOT NULL,
  approved_by_user INTEGER,
  exit_code INTEGER,
  created_at TEXT NOT NULL,
  terminal_bundle_id TEXT
);

CREATE TABLE control_audit_log (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  workspace_id TEXT NOT NULL,
  target TEXT NOT NULL,
  action_type TEXT NOT NULL,
  params TEXT NOT NULL DEFAULT '{}',
  outcome TEXT NOT NULL,
  approved_by_user INTEGER,
  result TEXT,
  created_at TEXT NOT NULL,
  measured_frontmost TEXT,
  measured_key_window TEXT,
  verify_outcome TEXT,
  verify_latency_ms INTEGER
);

CREATE TABLE control_tasks (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id),
  agent_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'planning',
  plan TEXT NOT NULL DEFAULT '',
  steps TEXT NOT NULL DEFAULT '[]',
  current_step INTEGER NOT NULL DEFAULT 0,
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE computer_use_tasks (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  agent_id TEXT NOT NULL,
  goal TEXT NOT NULL,
  target_app TEXT NOT NULL,
  tier INTEGER NOT NULL,
  model TEXT NOT NULL,
  mode TEXT NOT NULL,
  terminal_state TEXT,
  filesystem_expectation TEXT,
  expectation_result TEXT,
  iterations INTEGER NOT NULL DEFAULT 0,
  tokens_in INTEGER NOT NULL DEFAULT 0,
  tokens_out INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  ended_at TEXT,
  expectation_type TEXT,
  consent TEXT,
  effect TEXT,
  computed_gate_decision TEXT,
  actual_gate_applied TEXT,
  session_id TEXT
);

CREATE TABLE computer_use_iterations (
  id TEXT PRIMARY KEY,
  task_id TEXT NOT NULL REFERENCES computer_use_tasks (id),
  iteration_n INTEGER NOT NULL,
  ts TEXT NOT NULL,
  screenshot_path TEXT,
  ax_context_json TEXT,
  transform_json TEXT,
  action_type TEXT,
  action_params_json TEXT,
  model_rationale TEXT,
  guardrail_events_json TEXT,
  outcome TEXT,
  latency_ms INTEGER,
  tokens_in INTEGER,
  tokens_out INTEGER,
  cache_read_tokens INTEGER,
  cache_creation_tokens INTEGER,
  batch_id TEXT
);

CREATE TABLE meetings (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  started_at TEXT NOT NULL,
  ended_at TEXT,
  status TEXT NOT NULL DEFAULT 'recording',
  transcript_path TEXT NOT NULL,
  minutes_path TEXT,
  mode TEXT,
  app_id TEXT,
  unshown TEXT
);

CREATE TABLE armed_joins (
  id TEXT PRIMARY KEY,
  event_id TEXT NOT NULL,
  title TEXT NOT NULL,
  starts_at TEXT NOT NULL,
  ends_at TEXT NOT NULL,
  mode TEXT NOT NULL,
  meeting_url TEXT,
  app_id TEXT,
  status TEXT NOT NULL DEFAULT 'armed'
);

CREATE TABLE installed_skills (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  skill_id TEXT NOT NULL,
  source_name TEXT NOT NULL,
  skill_source TEXT NOT NULL,
  slug TEXT NOT NULL,
  hash TEXT NOT NULL,
  install_dir TEXT NOT NULL,
  audit_snapshot_json TEXT NOT NULL,
  installed_at TEXT NOT NULL,
  pinned_commit TEXT,
  catalog_hash_comparison TEXT,
  UNIQUE (agent_id, skill_id)
);

CREATE TABLE skill_acquisition_sets (
  id TEXT PRIMARY KEY,
  session_id TEXT,
  query TEXT NOT NULL,
  agent_name TEXT,
  candidates_json TEXT NOT NULL,
  triage_json TEXT NOT NULL,
  dismissed_at TEXT,
  created_at TEXT NOT NULL
);

CREATE TABLE pending_approvals (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  entity_table TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  session_id TEXT,
  summary TEXT NOT NULL,
  durable INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL,
  UNIQUE (kind, entity_id)
);

CREATE TABLE curricula (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  domain TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'proposed',
  chosen_path TEXT,
  thresholds_json TEXT NOT NULL DEFAULT '{}',
  cost_estimate_json TEXT NOT NULL DEFAULT '{}',
  gaps_json TEXT NOT NULL DEFAULT '[]',
  created_at TEXT NOT NULL,
  ratified_at TEXT,
  rejection_reason TEXT
);

CREATE TABLE curriculum_modules (
  id TEXT PRIMARY KEY,
  curriculum_id TEXT NOT NULL REFERENCES curricula (id),
  path_label TEXT NOT NULL,
  module_order INTEGER NOT NULL,
  title TEXT NOT NULL,
  objectives_json TEXT NOT NULL,
  practice_tier INTEGER NOT NULL,
  assessment_design TEXT NOT NULL,
  threshold TEXT NOT NULL,
  created_at TEXT NOT NULL
);

CREATE TABLE curriculum_sources (
  id TEXT PRIMARY KEY,
  module_id TEXT NOT NULL REFERENCES curriculum_modules (id),
  url TEXT NOT NULL,
  retrieved_at TEXT NOT NULL,
  provenance_class TEXT NOT NULL,
  local_path TEXT NOT NULL,
  hash TEXT NOT NULL,
  source_type TEXT NOT NULL DEFAULT 'reference'
);

CREATE TABLE curriculum_module_runs (
  id TEXT PRIMARY KEY,
  curriculum_id TEXT NOT NULL,
  module_id TEXT NOT NULL,
  workflow_id TEXT NOT NULL,
  run_id TEXT NOT NULL,
  learner_agent_id TEXT NOT NULL,
  hr_agent_id TEXT NOT NULL,
  ingestion_json TEXT NOT NULL,
  quiz_json TEXT,
  digest_json TEXT,
  narrow_scope_json TEXT,
  status TEXT NOT NULL DEFAULT 'running',
  created_at TEXT NOT NULL,
  completed_at TEXT
);

CREATE TABLE curriculum_rubrics (
  id TEXT PRIMARY KEY,
  module_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  criteria_json TEXT NOT NULL,
  created_at TEXT NOT NULL
);

CREATE TABLE curriculum_scenario_sets (
  id TEXT PRIMARY KEY,
  module_id TEXT NOT NULL,
  module_run_id TEXT NOT NULL,
  scenarios_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  rubric_id TEXT REFERENCES curriculum_rubrics (id)
);

CREATE TABLE curriculum_scenario_attempts (
  id TEXT PRIMARY KEY,
  module_run_id TEXT NOT NULL,
  rubric_id TEXT NOT NULL REFERENCES curriculum_rubrics (id),
  rubric_version INTEGER NOT NULL,
  scenario_n INTEGER NOT NULL,
  kind TEXT NOT NULL,
  author_agent_id TEXT NOT NULL,
  grader_agent_id TEXT NOT NULL,
  scenario_prompt TEXT NOT NULL,
  answer TEXT NOT NULL,
  scores_json TEXT NOT NULL,
  grader_reasoning TEXT NOT NULL,
  total REAL NOT NULL,
  max REAL NOT NULL,
  passed INTEGER NOT NULL,
  created_at TEXT NOT NULL
);

CREATE TABLE education_usage (
  id TEXT PRIMARY KEY,
  caller TEXT NOT NULL,
  tokens_in INTEGER NOT NULL,
  tokens_out INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  module_run_id TEXT
);

CREATE TABLE curriculum_spot_checks (
  id TEXT PRIMARY KEY,
  module_run_id TEXT NOT NULL,
  attempt_id TEXT NOT NULL,
  rubric_id TEXT NOT NULL,
  rubric_version INTEGER NOT NULL,
  blind INTEGER NOT NULL DEFAULT 1,
  requested_under TEXT NOT NULL,
  checker_scores_json TEXT,
  grader_scores_json TEXT NOT NULL,
  agreement_json TEXT,
  created_at TEXT NOT NULL,
  submitted_at TEXT,
  skipped_at TEXT,
  skip_reason TEXT
);

CREATE TABLE curriculum_graduations (
  id TEXT PRIMARY KEY,
  curriculum_id TEXT NOT NULL,
  scope_json TEXT NOT NULL,
  numbers_json TEXT NOT NULL,
  evidence_json TEXT NOT NULL,
  graduated_at TEXT NOT NULL
);
