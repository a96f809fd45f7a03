/**
 * What each room is for, and which room may import which. A room is a folder; it may import the rooms named here, what
 * those may import in turn, and the folders that `foldersAbove` allows. A room stands below everything that it imports, so
 * imports run one way.
 */
export const rooms = {
  shared: {
    values: { purpose: 'what a value is before anything is known of it', imports: [] },
    copy: { purpose: 'locales, and the texts that the runtime stores', imports: [] },
    compatibility: { purpose: 'data versions and migration plans', imports: [] },
    contracts: {
      purpose: 'everything that crosses a process boundary, with its checks',
      imports: ['values', 'copy', 'compatibility', 'files'],
    },
    files: { purpose: 'formats of media; rules for file names, sizes, HTML and code previews', imports: [] },
    agents: { purpose: 'agent definitions, their models, tools and slash commands', imports: ['copy', 'values'] },
    failures: { purpose: 'how a failure is classified and presented', imports: ['contracts'] },
    replica: { purpose: 'applying deltas to a snapshot', imports: ['contracts'] },
    vevavi: { purpose: 'card sizes, viewport and reference marks', imports: ['contracts'] },
    generation: { purpose: 'the catalogs of direct generation and its form fields', imports: ['contracts'] },
  },
  packages: {
    'desktop-shell': { purpose: 'windows, dialogs and pages over an installed browser', imports: [] },
    'agent-loop': { purpose: 'sessions, transcript, tools and both wire protocols', imports: [] },
    'local-services': { purpose: 'the online services on this machine', imports: [] },
    'ambrel-cli': { purpose: 'the stand-in for the outside program', imports: [] },
  },
  runtime: {
    kernel: { purpose: 'values, errors, events, units of work, task scopes, tool JSON', imports: [] },
    'infrastructure/network': { purpose: 'addresses, and the fetches and proxies that guard them', imports: [] },
    'infrastructure/process': {
      purpose: 'sandboxed programs and the runtimes that we carry',
      imports: ['infrastructure/network'],
    },
    'infrastructure/sqlite': { purpose: 'the database connection, its transactions and outbox', imports: ['kernel'] },
    'host-link': { purpose: 'the port to the host, and what the runtime asks of it', imports: [] },
    gateway: {
      purpose: 'the model gateway: calls, retries, billing, model catalog',
      imports: ['host-link', 'infrastructure/network'],
    },
    'project-folder': {
      purpose: 'how a project folder looks on disk: names, paths, safe writes, package files',
      imports: ['infrastructure/sqlite'],
    },
    'infrastructure/sqlite/migration-engine': {
      purpose: 'how steps are planned, run and proved',
      imports: ['infrastructure/sqlite'],
    },
    'infrastructure/sqlite/migrations/v5': {
      purpose: 'the large step to schema 5',
      imports: ['infrastructure/sqlite/migration-engine'],
    },
    'infrastructure/sqlite/migrations': {
      purpose: 'the schema of a new database and every other step',
      imports: ['infrastructure/sqlite/migrations/v5', 'project-folder'],
    },
    'modules/session-retention': {
      purpose: 'what stays when a conversation is deleted',
      imports: ['infrastructure/sqlite'],
    },
    'modules/durable-task': {
      purpose: 'tasks that survive a crash: claims, leases, retries',
      imports: ['infrastructure/sqlite'],
    },
    'tool-runtime': {
      purpose: 'what a tool is; its receipts and exactly-once effects',
      imports: ['modules/durable-task', 'infrastructure/sqlite/migrations/v5'],
    },
    'modules/skill-runtime': {
      purpose: 'running the scripts of skills',
      imports: ['infrastructure/process', 'kernel'],
    },
    'modules/artifact-store': {
      purpose: 'generated files: safe download, atomic writing, manifests',
      imports: ['infrastructure/network', 'infrastructure/sqlite'],
    },
    'modules/artifact-verification': {
      purpose: 'is a generated file what was asked for?',
      imports: ['gateway', 'modules/artifact-store', 'project-folder'],
    },
    providers: {
      purpose: 'the journal of paid generations, and what is made locally',
      imports: ['modules/artifact-verification'],
    },
    'modules/asset-fabric': {
      purpose: 'the catalog of assets: versions, scopes, grants, folders',
      imports: ['infrastructure/sqlite', 'infrastructure/sqlite/migrations/v5'],
    },
    'modules/assets': {
      purpose: 'artifact versions, their library and access to their files',
      imports: ['modules/asset-fabric', 'modules/artifact-verification', 'project-folder'],
    },
    'modules/conversation': {
      purpose: 'sessions, their settings, messages and transcripts',
      imports: ['project-folder', 'modules/asset-fabric'],
    },
    'modules/workspace': {
      purpose: 'projects, their canvases and folders',
      imports: ['modules/conversation', 'modules/session-retention'],
    },
    'modules/vevavi': {
      purpose: 'the canvas document: rules, layout, services',
      imports: ['modules/workspace', 'modules/assets'],
    },
    'modules/artifact-delivery': {
      purpose: 'artifacts onto the canvas, into project folders and out of the library',
      imports: ['modules/vevavi-files', 'providers'],
    },
    'modules/vevavi-files': { purpose: 'the real files behind the cards', imports: ['modules/vevavi'] },
    'modules/vevavi-transfer': {
      purpose: 'canvas export, import, copy and paste',
      imports: ['modules/vevavi-agent'],
    },
    'modules/vevavi-agent': {
      purpose: 'the canvas as the agent sees it, and its runs on the canvas',
      imports: ['modules/vevavi-files', 'modules/artifact-delivery'],
    },
    'modules/agent-execution': {
      purpose: 'agent runs, tool calls, approvals and their recovery',
      imports: ['tool-runtime', 'modules/vevavi-agent'],
    },
    'modules/tool-effects': {
      purpose: 'what tools change, exactly once for each call',
      imports: ['modules/agent-execution'],
    },
    'modules/provider-recovery': {
      purpose: 'paid generations that a crash interrupted',
      imports: ['modules/agent-execution'],
    },
    'modules/read-models': { purpose: 'the snapshots and deltas that pages get', imports: ['modules/agent-execution'] },
    'modules/project-package': {
      purpose: 'the portable package in a project folder, written and restored',
      imports: ['modules/artifact-delivery', 'modules/vevavi-files'],
    },
    'modules/sample-project': {
      purpose: 'the sample project of a new installation',
      imports: ['modules/project-package'],
    },
    store: {
      purpose: 'builds every service of the modules',
      imports: [
        'modules/vevavi-transfer',
        'modules/tool-effects',
        'modules/sample-project',
        'modules/read-models',
        'modules/provider-recovery',
        'infrastructure/sqlite/migrations',
      ],
    },
    'project-tools': {
      purpose: 'project files and the shell as agent tools',
      imports: ['infrastructure/process', 'store'],
    },
    browser: { purpose: 'the browser that the agent drives', imports: ['infrastructure/network', 'kernel'] },
    'ambrel-cli': { purpose: 'running the Ambrel CLI and reading its output', imports: ['project-tools'] },
    'tool-adapters': {
      purpose: 'one family for each capability',
      imports: ['ambrel-cli', 'browser', 'modules/skill-runtime'],
    },
    'tool-tasks': { purpose: 'runs each tool call as a durable task; composes the tools', imports: ['tool-adapters'] },
    skills: {
      purpose: 'finding, listing and installing skills',
      imports: ['modules/skill-runtime', 'infrastructure/network'],
    },
    components: { purpose: 'the music package, and updates of installed parts', imports: ['store'] },
    'agent/approvals': { purpose: 'one question at a time to the user', imports: ['store'] },
    'agent/prompt': { purpose: 'what the model reads before it starts', imports: ['modules/vevavi-agent', 'skills'] },
    'agent/tools': {
      purpose: 'the tools that the model sees',
      imports: ['agent/approvals', 'tool-adapters', 'components', 'agent/prompt'],
    },
    'agent/transcripts': { purpose: 'reading, mending and forking transcripts', imports: ['project-tools'] },
    'agent/engine': { purpose: 'a run from message to answer', imports: ['agent/tools', 'agent/transcripts'] },
    'agent/tool-batches': {
      purpose: 'several tool calls of one turn, in order; no engine calls it yet',
      imports: ['modules/agent-execution'],
    },
    publication: { purpose: 'posting snapshots, deltas and activity', imports: ['agent/approvals'] },
    commands: {
      purpose: 'one handler for each area of commands, and the queries',
      imports: ['publication', 'agent/engine', 'tool-tasks'],
    },
    'start-up': {
      purpose: 'arguments, lock, composition, message loop, shutdown',
      imports: ['commands', 'agent/tool-batches'],
    },
  },
  host: {
    distribution: { purpose: 'which product this is, and its folders', imports: [] },
    'data-root': { purpose: 'the storage layout and its migrations', imports: [] },
    upgrade: { purpose: 'backing up and upgrading existing data', imports: ['data-root'] },
    windows: { purpose: 'windows, menu and their texts', imports: [] },
    account: { purpose: 'sign-in, tokens and balance', imports: ['distribution'] },
    'asset-access': { purpose: 'which page may see which file', imports: ['windows'] },
    previews: { purpose: 'serving previews and music, rendering HTML', imports: ['asset-access'] },
    projects: { purpose: 'project folders and covers', imports: ['previews'] },
    'import-export': { purpose: 'files in and out through dialogs', imports: ['previews'] },
    clipboard: { purpose: 'the system clipboard', imports: ['import-export'] },
    'runtime-link': { purpose: 'starting, watching and asking the Agent Runtime', imports: ['account', 'previews'] },
    diagnostics: { purpose: 'the log', imports: [] },
    'self-check': { purpose: 'trying the built application as a user would', imports: ['previews'] },
    telemetry: { purpose: 'usage events and bug reports', imports: ['account', 'diagnostics'] },
    updates: { purpose: 'application updates', imports: [] },
    'command-policy': { purpose: 'which commands a page may send', imports: [] },
    bridge: {
      purpose: 'the channels between pages and host',
      imports: ['updates', 'runtime-link', 'clipboard', 'projects', 'command-policy'],
    },
    'start-up': {
      purpose: 'the sequence from start to quit',
      imports: ['telemetry', 'bridge', 'upgrade', 'self-check'],
    },
  },
  renderer: {
    'app/bridge': { purpose: 'what the page gets from outside: host, previews, storage', imports: [] },
    'app/locale': { purpose: 'messages in two languages, dates and numbers', imports: ['app/bridge'] },
    'app/errors': { purpose: 'wording and reporting failures', imports: ['app/ui'] },
    'app/ui': { purpose: 'building blocks of every screen', imports: ['app/locale'] },
    'app/replica': { purpose: 'the snapshot in the page, and sending commands', imports: ['app/errors'] },
    'app/feedback': { purpose: 'reporting a problem to the makers', imports: ['app/replica'] },
    'screens/auth': { purpose: 'sign-in', imports: ['app/feedback'] },
    'screens/capabilities': {
      purpose: 'the lists of skills and tools',
      imports: ['screens/featured', 'app/replica'],
    },
    'screens/settings': { purpose: 'the settings window', imports: ['screens/capabilities', 'screens/auth'] },
    'screens/upgrade': { purpose: 'the upgrade window', imports: ['app/feedback'] },
    'screens/featured': { purpose: 'featured skills and sample workflows', imports: ['app/ui'] },
    'screens/projects': { purpose: 'the home with its projects', imports: ['screens/featured', 'app/replica'] },
    'vevavi/rules': { purpose: 'what all canvas rooms know about cards', imports: ['app/ui'] },
    'vevavi/context': {
      purpose: 'the types through which canvas rooms meet',
      imports: ['vevavi/rules', 'app/replica'],
    },
    'screens/material-library': { purpose: 'the material library', imports: ['vevavi/context'] },
    'vevavi/artifact': { purpose: 'the viewer, versions and text editor', imports: ['vevavi/node'] },
    'vevavi/direct-generation': {
      purpose: 'the generation bar of a card',
      imports: ['vevavi/context', 'agent/timeline'],
    },
    'vevavi/node-tools': { purpose: 'the tool bars of a card', imports: ['vevavi/direct-generation'] },
    'vevavi/music': { purpose: 'choosing a track for a card', imports: ['vevavi/context'] },
    'vevavi/node': { purpose: 'drawing a card', imports: ['vevavi/node-tools', 'vevavi/music'] },
    'vevavi/flow': { purpose: 'the graph view: dragging, connecting, edges', imports: ['vevavi/node'] },
    'vevavi/navigation': { purpose: 'navigator, minimap, menus and trash', imports: ['vevavi/flow'] },
    'vevavi/dialogs': { purpose: 'the dialogs of the canvas', imports: ['vevavi/context'] },
    'vevavi/projection': { purpose: 'from the document to what the graph view shows', imports: ['vevavi/flow'] },
    'vevavi/workspace': {
      purpose: 'selection, keys, drops and edits on the canvas',
      imports: ['vevavi/projection', 'vevavi/navigation', 'vevavi/artifact'],
    },
    'vevavi/sidebar': {
      purpose: 'the list of canvases and the account menu',
      imports: ['vevavi/context', 'screens/auth'],
    },
    'agent/references': { purpose: 'cards and runs as the conversation names them', imports: ['vevavi/rules'] },
    'agent/controller': {
      purpose: 'sending prompts, answers and navigation',
      imports: ['vevavi/context', 'agent/composer'],
    },
    'agent/skills': {
      purpose: 'the skill library and the slash menu',
      imports: ['agent/references', 'screens/featured', 'app/replica'],
    },
    'agent/composer': { purpose: 'writing a message', imports: ['agent/skills'] },
    'agent/approvals': { purpose: 'approval and question cards', imports: ['agent/references'] },
    'agent/timeline': {
      purpose: 'what was said and done',
      imports: ['agent/approvals', 'agent/composer', 'screens/auth', 'vevavi/context'],
    },
    'agent/composer-footer': { purpose: 'model, mode and run status', imports: ['agent/timeline'] },
    'agent/panel': { purpose: 'the agent panel as a whole', imports: ['vevavi/context', 'agent/composer-footer'] },
    'vevavi/window': {
      purpose: 'the main window as a whole',
      imports: [
        'vevavi/workspace',
        'vevavi/sidebar',
        'vevavi/dialogs',
        'agent/panel',
        'agent/controller',
        'screens/projects',
        'screens/material-library',
      ],
    },
    'app/boot': {
      purpose: 'starting one of the three windows',
      imports: ['vevavi/window', 'screens/settings', 'screens/upgrade', 'screens/auth'],
    },
  },
};

/**
 * The top folders whose contents a room may import besides the rooms named for it, by the top
 * folder that the room itself lies in. A room of `runtime` may thus use `shared`, `platform` and
 * `packages`, one of `renderer` only `shared`. `runtime`, `host` and `renderer` do not appear in
 * each other's lists: what two of them have in common must lie in a folder that both may import,
 * which for the pages means `shared`. `shared` and `packages` name nothing and so stand at the
 * bottom. A new entry must not lead back to its own folder, or imports would run in a circle.
 */
export const foldersAbove = {
  shared: [],
  platform: ['shared'],
  packages: [],
  runtime: ['shared', 'platform', 'packages'],
  host: ['shared', 'platform', 'packages'],
  renderer: ['shared'],
};

/** Inner folders of the two large modules, each importing only those before it. */
export const innerFolders = {
  'modules/vevavi': ['domain', 'layout', 'ports', 'application', 'sqlite'],
  'modules/agent-execution': ['domain', 'ports', 'application', 'sqlite'],
};

/** Files that may look below their room, and why. */
export const exceptions = {
  'renderer/app/locale/message-catalog.ts': /-messages\.js$/, // gathers the messages file of every page room
};
