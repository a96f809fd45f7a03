/*
 * Builds the durable tools of a workspace and connects what runs them. Adapters, effect handlers
 * and policies are grouped into packages, and each package is bound and registered in one
 * registry. That registry then supplies the catalog, policy and effect broker of the tool runtime,
 * and the bindings of the coordinator through which model calls arrive. The runtime and several
 * handlers share one receipt store. Order matters: old leases expire before the coordinator
 * exists, and registration is finished before the registry is asked for anything.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { TaskScope } from '../kernel/task-scope.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import type { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import type { Services } from '../store/store-services.js';
import { AMBREL_CLI_EXECUTE_CAPABILITY } from '../tool-adapters/ambrel-cli-execute-contract.js';
import {
  BrowserInteractionPolicy,
  browserInteractionTool,
  createBrowserInteractionAdapter,
  createBrowserInteractionEffectHandler,
} from '../tool-adapters/browser-interaction-adapter.js';
import {
  createElevatedProjectShellAdapter,
  createElevatedProjectShellEffectHandler,
  ELEVATED_PROJECT_SHELL_CAPABILITY,
  elevatedProjectShellTool,
} from '../tool-adapters/elevated-project-shell-adapter.js';
import { createHtmlPublishAdapter, htmlPublishTool } from '../tool-adapters/html-publish-adapter.js';
import {
  createHtmlPublishEffectHandler,
  type HtmlPublishEffectParts,
} from '../tool-adapters/html-publish-effect-handler.js';
import { createImageTransformAdapter, imageTransformTool } from '../tool-adapters/image-transform-adapter.js';
import {
  createImageTransformEffectHandler,
  type ImageTransformEffectParts,
} from '../tool-adapters/image-transform-effect-handler.js';
import { LiveBrowserInteractionRegistry } from '../tool-adapters/live-browser-interaction-registry.js';
import {
  createProjectFileCommitAdapter,
  createProjectFileCommitEffectHandler,
  projectFileCommitTools,
} from '../tool-adapters/project-file-commit-adapter.js';
import {
  createProjectShellAdapter,
  createProjectShellEffectHandler,
  projectShellTool,
} from '../tool-adapters/project-shell-adapter.js';
import type { ShellAdapterParts } from '../tool-adapters/shell-command-adapter.js';
import { createSystemFileMetadataProbe } from '../tool-adapters/system-file-metadata-probe.js';
import { HostCapabilityPackageRegistry } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import { ToolRuntime } from '../tool-runtime/tool-runtime.js';
import { type AssetMutationServices, createAssetMutationsPackage } from './asset-mutations-package.js';
import {
  type AssetReadingServices,
  createAssetCatalogPackage,
  createAssetMetadataPackage,
} from './asset-reading-packages.js';
import { bindToolPackage, type DurableToolPackage } from './bind-tool-package.js';
import type { TaskCoordinatorServices } from './bound-task-projection.js';
import { DurableTaskRuntimeCoordinator } from './durable-task-runtime-coordinator.js';
import {
  createPaidGenerationPackage,
  type PaidGenerationParts,
  type PaidGenerationServices,
} from './paid-generation-package.js';
import { createSkillScriptPackage } from './skill-script-package.js';
import { createVevaviToolsPackage, type VevaviToolServices } from './vevavi-tools-package.js';

/** Capabilities whose handlers ask for more than the general gate: where data may go, and which access was allowed. */
const capabilitiesWithOwnGate: ReadonlySet<string> = new Set([
  AMBREL_CLI_EXECUTE_CAPABILITY,
  ELEVATED_PROJECT_SHELL_CAPABILITY,
]);

export interface RuntimeToolCompositionOptions {
  /** Stays open. */
  database: SQLiteConnection;
  /**
   * The sum of what the coordinator, the packages and the approval gate ask for. When a package
   * needs another service, its own type grows and the callers of this function fail to compile
   * until they supply it.
   */
  services: TaskCoordinatorServices &
    PaidGenerationServices &
    AssetMutationServices &
    AssetReadingServices &
    VevaviToolServices &
    ImageTransformEffectParts['services'] &
    HtmlPublishEffectParts['services'] &
    Services<'projectWorkspaceQueries' | 'agentApprovalGates'>;
  /** The scope of the runtime: tools stop with it. */
  scope: TaskScope;
  /** Where new pictures and pages are stored. */
  artifactRoot: string;
  projectShell: ShellAdapterParts['projectShell'];
  hostRuntimes: ShellAdapterParts['hostRuntimes'];
  /** What paid generation needs; without it, nothing can be generated. */
  generation?: PaidGenerationParts;
  /** The service that runs scripts of skills; without it, none can run. */
  structuredSkillScripts?: StructuredSkillScriptService;
  /**
   * Switches for single tools, handed to the binding of each package; `process.env` when left out.
   * With `AMBREL_DURABLE_TASK_VEVAVI_INSPECT` set to "0", for example, a call of `vevavi_inspect`
   * is refused.
   */
  environment?: Readonly<Record<string, string | undefined>>;
}

/**
 * The coordinator takes the calls of the model; the other members are the very instances that it
 * and the handlers work with, not second ones over the same database. `close` does not end the
 * scope, which stays with the caller.
 */
export interface RuntimeToolComposition {
  durableTaskPort: DurableTaskSQLitePort;
  toolReceipts: ToolReceiptSQLite;
  toolRuntime: ToolRuntime;
  durableTaskCoordinator: DurableTaskRuntimeCoordinator;
  browserInteractions: LiveBrowserInteractionRegistry;
  close(): void;
}

/** Builds the durable tools and what runs them. Only once per workspace: it takes over what an earlier process ran. */
export function createRuntimeToolComposition({
  database,
  services,
  scope,
  artifactRoot,
  projectShell,
  hostRuntimes,
  generation,
  structuredSkillScripts,
  environment = process.env,
}: RuntimeToolCompositionOptions): RuntimeToolComposition {
  const { conversationCopy: copy, vevaviDocumentIdentity, projectWorkspaceQueries } = services;
  // Both shell adapters and both shell handlers are built from these parts. The elevated handler
  // gets them with the approval gates added, since the general gate below lets its capability
  // through.
  const shell = { projectShell, hostRuntimes, copy };
  const durableTaskPort = new DurableTaskSQLitePort(database);
  // Before any task runs. Or each start would wait for the leases of the process before it.
  durableTaskPort.expireLeases();
  // One receipt store for the tool runtime and for the handlers that take receipts, so that both
  // sides see the same records.
  const toolReceipts = new ToolReceiptSQLite(database);

  // Each adapter is created once, because the same instance goes into its package, into a policy
  // and in some cases into the effect handler too.
  const projectFileCommit = createProjectFileCommitAdapter(projectWorkspaceQueries, copy);
  const projectShellAdapter = createProjectShellAdapter(shell);
  const elevatedShellAdapter = createElevatedProjectShellAdapter(shell);
  const imageTransform = createImageTransformAdapter(copy);
  const htmlPublish = createHtmlPublishAdapter(copy);
  const browserInteraction = createBrowserInteractionAdapter(copy);
  // The same registry goes to the effect handler and out to the caller. A second instance would
  // leave the handler without the interactions that the caller knows of.
  const browserInteractions = new LiveBrowserInteractionRegistry();
  // Shared by the four packages below that name `policy`, so the list has to hold the adapters of
  // all four. The browser package brings a policy of its own, and the packages built by other
  // functions bring theirs.
  const policy = new LocalToolPolicy([
    projectFileCommit,
    projectShellAdapter,
    elevatedShellAdapter,
    imageTransform,
    htmlPublish,
  ]);
  const metadataProbe = createSystemFileMetadataProbe();
  // No tool of the agent calls those for layout, pages, placing an asset and reading assets: only tasks that are in the
  // database already run them.
  const packages: DurableToolPackage[] = [
    createVevaviToolsPackage(services),
    {
      id: 'project.file-commit',
      tools: projectFileCommitTools,
      adapters: [projectFileCommit],
      effectHandlers: [createProjectFileCommitEffectHandler(projectWorkspaceQueries, toolReceipts)],
      policy,
    },
    {
      id: 'system.project-shell',
      tools: [projectShellTool, elevatedProjectShellTool],
      adapters: [projectShellAdapter, elevatedShellAdapter],
      effectHandlers: [
        createProjectShellEffectHandler(shell, toolReceipts),
        createElevatedProjectShellEffectHandler({ ...shell, approvals: services.agentApprovalGates }, toolReceipts),
      ],
      policy,
    },
    {
      id: 'image.transform',
      tools: [imageTransformTool],
      adapters: [imageTransform],
      effectHandlers: [createImageTransformEffectHandler({ services, artifactRoot }, imageTransform)],
      policy,
    },
    {
      id: 'document.html-publish',
      tools: [htmlPublishTool],
      adapters: [htmlPublish],
      effectHandlers: [createHtmlPublishEffectHandler({ services, artifactRoot }, htmlPublish)],
      policy,
    },
    {
      id: 'browser.interaction',
      tools: [browserInteractionTool],
      adapters: [browserInteraction],
      effectHandlers: [
        createBrowserInteractionEffectHandler({
          registry: browserInteractions,
          adapter: browserInteraction,
          receipts: toolReceipts,
        }),
      ],
      policy: new BrowserInteractionPolicy(browserInteraction),
    },
    createAssetMutationsPackage(services),
    createAssetCatalogPackage(services),
    createAssetMetadataPackage(services, metadataProbe),
  ];
  // The optional packages must join the list before the loop that registers it. A package added
  // later would be missing from the catalog, the policy, the effect broker and the bindings alike.
  if (generation) {
    packages.push(createPaidGenerationPackage({ database, services, receipts: toolReceipts, generation }));
  }
  if (structuredSkillScripts) {
    packages.push(createSkillScriptPackage({ scripts: structuredSkillScripts, receipts: toolReceipts, copy }));
  }
  // Filled by the loop below and read only after it, first for the tool runtime and then for the
  // coordinator.
  const registry = new HostCapabilityPackageRegistry();
  // Given to the binding of each package, so that tools of different packages resolve an id in the
  // same way.
  const resolveVevaviId = (id: string) => vevaviDocumentIdentity.resolveVevaviId(id);
  for (const tools of packages) registry.register(bindToolPackage(tools, { resolveVevaviId, copy, environment }));

  const toolRuntime = new ToolRuntime({
    catalog: registry.createCatalog(),
    receipts: toolReceipts,
    policy: registry.createPolicy(),
    effectBroker: registry.createEffectBroker(),
    // An effect without the approval it needs fails here with an error, as a browser click does
    // that the user has not allowed. For the two capabilities in the set this returns without
    // asking, and their handlers receive the approval gates themselves. A capability belongs in
    // that set only if its handler does its own check; otherwise nothing at this point would stop
    // it.
    requireApproval(effect) {
      if (!capabilitiesWithOwnGate.has(effect.capability))
        services.agentApprovalGates.requireDurableToolApproval(effect);
    },
  });
  // Works on the port whose leases were expired above and on the runtime just built. The bindings
  // tell it which tool a model name stands for, so they come from the same registry as the catalog
  // of the runtime.
  const durableTaskCoordinator = new DurableTaskRuntimeCoordinator({
    services,
    durableTasks: durableTaskPort,
    toolRuntime,
    scope,
    tools: registry.listBindings(),
  });
  return {
    durableTaskPort,
    toolReceipts,
    toolRuntime,
    durableTaskCoordinator,
    browserInteractions,
    // Browser interactions close first, while the receipts that their handler was given are still
    // open. The database and the scope are left alone, since both came from the caller.
    close() {
      browserInteractions.close();
      // The port is closed even if closing the receipts throws, and the error still reaches the
      // caller.
      try {
        toolReceipts.close();
      } finally {
        durableTaskPort.close();
      }
    },
  };
}
