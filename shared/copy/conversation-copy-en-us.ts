/** The English texts; their keys are the keys of both languages. */
export const conversationCopyEnUs = Object.freeze({
  'artifact.projectSyncRetry':
    'The artifact is in the library, but syncing it to the Project working directory needs another attempt.',
  'artifact.localPublished': 'Published the local artifact “{{title}}”.',

  'asset.localCopied': 'Copied {{count}} {{count:file|files}} into the folder of this canvas.',
  'asset.edited': 'Edited {{name}}',
  'asset.musicApplied': 'Applied the music “{{title}}” to the current audio Node.',

  'ambrel.savedToVevavi': 'Put {{count}} new {{count:card|cards}} on the canvas.',
  'ambrel.recoveredDelivery': 'Put {{count}} {{count:card|cards}} of an earlier order on the canvas.',
  'ambrel.recovered':
    'Ambrel recovered the task submitted before the interruption and restored its generated results to the Vevavi.',
  'ambrel.recoveredUnverified':
    'Ambrel recovered the task submitted before the interruption and restored its generated results to the Vevavi; content verification is still pending.',
  'ambrel.recoveryNeedsAttention':
    'The remote generation task was recovered, but restoring its local Artifacts needs attention.',

  'session.model.current': 'Current model: {{model}}',
  'session.model.available': 'Available models:',
  'session.model.switchHint': 'Enter /model MODEL_ID to switch models.',
  'session.model.switched': 'Switched to {{model}}.',
  'session.model.substitute':
    '{{wanted}} is not available at the moment, so {{used}} answers. The conversation returns to {{wanted}} as soon as it can.',

  'session.forked': 'Created a new conversation from “{{title}}”.',

  'session.commands.help': [
    'Conversation commands:',
    '/new [task] · Start a new conversation without earlier chat content',
    '/sessions · List conversations on the current Vevavi',
    '/resume <number> [task] · Switch to an existing conversation',
    '/fork [task] · Keep the current chat content and create a new conversation',
    '/model [model] · View or switch models',
  ].join('\n'),
  'session.commands.empty': 'There are no conversations on this Vevavi yet.',
  'session.commands.untitled': 'Untitled conversation',
  'session.commands.currentSuffix': ' (current)',
  'session.commands.listTitle': 'Conversations on this Vevavi:',
  'session.commands.resumeHint': 'Enter /resume NUMBER to switch, for example /resume 2.',

  'agent.transcript.truncatedCharacters': '…{{count}} characters truncated',
  'agent.transcript.nestedContentOmitted': '[Nested content omitted]',
  'agent.transcript.binaryContent': '[Binary content]',
  'agent.transcript.imageContent': '[Image content]',

  'agent.activity.compactionStarted': 'Condensing the longer conversation',
  'agent.activity.compactionCompleted': 'The longer conversation has been condensed',
  'agent.activity.autoRetryStarted': 'Model request interrupted. Retrying… ({{attempt}}/{{maxAttempts}})',
  'agent.activity.autoRetryCompleted': 'The model request recovered',

  'agent.gateway.credentialRefresh': 'The Agent model-service session expired. Refreshing credentials and retrying.',
  'agent.gateway.delayMilliseconds': '{{delay}} ms',
  'agent.gateway.delaySeconds': '{{delay}} seconds',
  'agent.gateway.retry': 'Model connection interrupted. Retrying… (attempt {{attempt}})',
  'agent.gateway.stopped': 'The Agent model-service request stopped.',

  'agent.runBudget.duration': 'This task reached its maximum execution time, so Runtime stopped it.',
  'agent.runBudget.turns': 'This task reached its {{limit}}-turn limit, so Runtime stopped a possible loop.',
  'agent.runBudget.toolCalls': 'This task reached its {{limit}} Tool Call limit, so Runtime stopped a possible loop.',
  'agent.runBudget.autoRetries':
    'The model request reached its {{limit}} automatic-retry limit, so Runtime stopped the task.',

  'agent.run.completed': 'This task is complete',
  'agent.run.resuming': 'The Agent is continuing the task',
  'agent.run.imageTransformTitle': 'Vevavi image transform',
  'agent.run.imageTransformRunning': 'Running the local image transform',
  'agent.run.imageTransformCompleted': 'The image transform completed and its new Artifact was placed on the Vevavi',
  'agent.run.imageTransformFailed': 'Image transform failed',
  'agent.run.stoppedWithOutcomes':
    '{{reason}}; {{count}} atomic Tool {{count:outcome|outcomes}} completed and {{count:was|were}} preserved',

  'agent.recovery.toolEffectInterrupted':
    'The app stopped before the atomic Tool effect was committed. The database transaction was not committed; retry safely with a new Tool Call.',
  'agent.recovery.toolEffectUnsettled': 'The Tool effect could not be settled after the app interruption.',

  'agent.cleanup.quarantined':
    'Conversation resources could not be released, so this conversation was isolated. Restart Ambrel before continuing.',

  'agent.tool.remoteWaiting': 'The remote task was submitted and is waiting for a result',
  'agent.tool.recovering': 'Recovering execution',
  'agent.tool.started': 'Started execution',
  'agent.tool.waitingApproval': 'Waiting for user confirmation',
  'agent.tool.completed': 'Step completed',

  'portable.restoredConversation': 'Restored conversation',
  'portable.importedAgentRun': 'Imported Agent Run',
  'portable.interruptedAgentRun':
    'An unfinished Run was found while importing the Project Package. It was stopped safely and was not resumed automatically.',

  'migration.shellInterrupted': '\n[Ambrel] Runtime restarted, so the previous command was terminated.',

  'shell.outputTruncated': '[Ambrel] Shell output was truncated; only the trailing safe summary is retained.',

  'tool.grep.noMatches': 'No matches found',
  'tool.grep.matchLimit': '{{limit}} matches limit reached',
  'tool.grep.outputLimit': 'Output byte limit reached',
  'tool.grep.linesTruncated': 'Some lines were truncated to {{limit}} characters',
  'tool.grep.notSearched':
    'Not searched, because there is too much text: {{files}}. Search these files with bash, or choose a smaller folder',
  'tool.memory.noMatches': 'No durable memories matched this query.',

  'approval.waiting': 'Waiting for user confirmation',
  'approval.userDenied': 'The user chose not to run this operation',
  'approval.userAllowed': 'The user confirmed this operation',
  'approval.recoverySettled':
    'Safely settled the approved Tool Call interrupted by the app; waiting for the Agent to continue',
  'approval.interrupted': 'The app restart interrupted this operation. Start it again',
  'approval.approvedResultRecovered':
    'The approved Tool result was recovered safely; waiting for the Agent to continue',
  'approval.deniedResultStored': 'The denial was stored in the Agent Session; waiting to continue',

  'approval.denied.shell': 'The user chose not to run this system command.',
  'approval.denied.ambrel': 'The user chose not to start this Ambrel generation.',
  'approval.denied.plan': 'The user chose not to run this plan.',
  'approval.denied.browser': 'The user chose not to run this web interaction.',
  'approval.denied.collect': 'The user chose not to collect this asset.',

  'recovery.checkpointRetry': 'The recovery checkpoint has not settled and will retry: {{message}}',
  'recovery.providerCompleted': 'Provider execution recovery completed',
  'recovery.providerUncertain':
    'The Ambrel submission result is uncertain and needs manual review; it will not be resubmitted automatically',
  'recovery.providerAttention': 'Provider execution needs manual attention',
  'recovery.providerSubmission': 'Recovering the submitted Ambrel task after restart',
  'recovery.providerDelivery': 'Recovering Ambrel Artifact delivery after restart',
  'recovery.remoteVerification': 'The remote result was found; restoring Artifact verification state',
  'recovery.remoteDelivery': 'The remote result was found; restoring Artifact delivery',
  'recovery.legacyAttention': 'The legacy Ambrel task needs manual confirmation',
  'recovery.remoteNeedsAttention': 'The remote task was found, but Artifact delivery needs attention.',
  'recovery.cancelledSubmitted':
    'The remote task was submitted, but the original task was cancelled; its result was not downloaded',
  'recovery.cancelledCompleted':
    'The remote task completed, but the original task was cancelled during download; it was not delivered to the Vevavi',
  'recovery.cancelledBackground': 'The user cancelled the original task; background queries and downloads stopped',
  'recovery.cancelledVerification':
    'The user cancelled the original task; background recovery and external verification stopped',
  'recovery.remoteDelivered': 'The remote Ambrel task recovered after restart and was delivered',
  'recovery.remoteDeliveredUnverified':
    'The remote Ambrel task recovered after restart and was delivered; semantic verification is still pending',
  'recovery.approvedExternalExecution':
    'The app stopped before the approved operation completed. Remote execution {{executionId}} was recorded and will not be resubmitted; recover that execution.',
  'recovery.approvedUnknownEffect':
    'The app stopped after the user allowed the operation but before its result was persisted, so the app cannot confirm whether it was submitted. To avoid duplicate charges or side effects, it will not replay automatically. Start the operation again.',
  'recovery.unprovenTask':
    'When the application ended before its update, I was busy with “{{title}}”, and nothing shows whether that was finished. Is the result there? If not, ask me to do it again.',
  'recovery.toolInterruptedNoCheckpoint': 'Execution was interrupted without a recovery checkpoint',
  'recovery.waitingAfterRestart': 'Waiting to recover after restart',
  'recovery.writeNeedsConfirmation': 'The write step was interrupted and needs confirmation',
  'recovery.maxAttempts': 'Execution was interrupted after the maximum number of attempts',
  'recovery.piWaitingAfterRestart': 'Waiting to recover the Agent Session after restart',
  'recovery.orphanToolCall':
    'The Host stopped before creating a durable execution record. The call was settled automatically; retry the step according to the current task state.',

  'skill.catalogMissingDisplayName': 'Catalog is missing Display name.',
  'skill.catalogMissingStatus': 'Catalog is missing Status.',
  'skill.catalogMissingRouteLabel': 'Catalog is missing Route label.',
  'skill.catalogMissingTone': 'Catalog is missing Tone.',
  'skill.catalogMissingDescription': 'Catalog is missing Short description.',
  'skill.catalogMissingCategories': 'Catalog is missing Categories.',
  'skill.nameOfTheApplication':
    'The application has a Skill of this name that nothing can replace. Choose another name.',

  'durable.cancelledByUser': 'The user cancelled the task',
  'durable.schedulingCancelled': 'Task scheduling was cancelled',
  'durable.inputParseFailed': 'Tool Call input parsing failed',
  'durable.leaseExpiredRetry': 'The execution lease expired; waiting for safe recovery',
  'durable.leaseExpiredMaxAttempts': 'The execution lease expired after the maximum number of attempts',
  'durable.leaseExpiredFailure': 'Execution lease expired for task item {{itemId}}',
  'durable.dependencyNotMet': 'A dependency result or condition was not satisfied',
  'durable.inputPreparationFailed': 'Input preparation failed for task item {{itemId}}',
  'durable.running': 'Running',
  'durable.stepCompleted': 'Task item completed',
  'durable.waitingRetry': 'Waiting to retry',
  'durable.itemFailed': 'Task item {{itemId}} failed',
  'durable.itemSkipped': 'Task item was skipped',
  'durable.vevaviEffectAtomic': 'Vevavi effect completed atomically',
  'durable.vevaviLayoutCompleted': 'Vevavi layout completed',
  'durable.agentStopped': 'The user stopped the task',
  'durable.assetMetadataUnavailable': 'No supported local metadata probe is available on this platform',
  'durable.assetUntitled': 'Untitled asset',

  'durable.recovery.vevaviInspect':
    'The read-only task recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.vevaviLayout':
    'The Vevavi layout operation recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.browser': 'The Browser page session closed. Reopen the page before trying again',
  'durable.recovery.ambrel':
    'The Ambrel execution recovered and delivered its Artifacts; waiting for the Agent to continue its response',
  'durable.recovery.skillScript':
    'The Skill script completed after restart; waiting for the Agent to continue its response',
  'durable.recovery.projectShell':
    'The Project Shell command was interrupted; confirm its side effects before continuing',
  'durable.recovery.authorizedShell':
    'The authorized Shell command was interrupted; confirm its side effects before continuing',
  'durable.recovery.projectCommit':
    'The Project file commit recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.assetMetadata':
    'The asset metadata read recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.assetCatalog':
    'The read-only asset catalog query recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.assetMutation':
    'The asset operation recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.htmlPublish':
    'The HTML Asset Version recovered after restart; waiting for the Agent to continue its response',
  'durable.recovery.imageTransform':
    'The image Asset Version recovered after restart; waiting for the Agent to continue its response',

  'durable.effect.assetCollectedAtomic': 'Asset was collected atomically',
  'durable.effect.assetProjectedAtomic': 'Asset was projected to the Vevavi atomically',
  'durable.effect.assetCollected': 'The asset was saved to the local personal library',
  'durable.effect.assetProjected': 'The asset was placed on the Vevavi',
  'durable.effect.htmlPublishedAtomic': 'HTML Asset Version was published atomically',
  'durable.effect.htmlPublished': 'HTML Asset Version was published',
  'durable.effect.imagePublishedAtomic': 'Image Asset Version was published atomically',
  'durable.effect.imagePublished': 'Image Asset Version was published',

  'durable.task.vevaviLayout': 'Arrange Vevavi by dependency',
  'durable.task.vevaviInspect': 'Read the current Vevavi structure',
  'durable.task.browserInteraction': 'Interact with a Browser page',
  'durable.task.ambrelGeneration': 'Run paid Ambrel generation',
  'durable.task.skillDependency': 'Prepare local Skill dependencies',
  'durable.task.skillScript': 'Run Skill script',
  'durable.task.projectShell': 'Run a restricted Project Shell command',
  'durable.task.authorizedProjectShell': 'Run a user-authorized Project Shell command',
  'durable.task.projectFileEdit': 'Commit a Project file edit',
  'durable.task.projectFileWrite': 'Write a Project file',
  'durable.task.assetMetadata': 'Read asset technical metadata',
  'durable.task.assetCatalogSearch': 'Search the asset catalog',
  'durable.task.assetVersionInspect': 'Inspect an Asset Version',
  'durable.task.assetMembersList': 'List compound-asset members',
  'durable.task.assetCollect': 'Collect an Asset Version',
  'durable.task.assetProject': 'Project an Asset Version',
  'durable.task.htmlPublish': 'Build and publish HTML',
  'durable.task.imageTransform': 'Transform and publish an image version',

  'durable.progress.vevaviLayoutComputing': 'Computing the Vevavi dependency layout',
  'durable.progress.vevaviLayoutSaved': 'Vevavi layout saved',
  'durable.progress.vevaviInspectReading': 'Reading the Vevavi structure',
  'durable.progress.vevaviInspectRead': 'Vevavi structure read',
  'durable.progress.browserInteractionRunning': 'Interacting with the Browser page',
  'durable.progress.browserInteractionCompleted': 'Browser page interaction completed',
  'durable.progress.ambrelSubmitting': 'Submitting or querying the Ambrel execution',
  'durable.progress.ambrelDelivered': 'Ambrel Artifact delivered',
  'durable.progress.skillDependencyPreparing': 'Preparing local Skill dependencies',
  'durable.progress.skillScriptStarting': 'Starting the Skill script',
  'durable.progress.skillDependencyReady': 'Local Skill dependencies are ready',
  'durable.progress.skillScriptCompleted': 'Skill script completed',
  'durable.progress.projectShellRunning': 'Running the command in the restricted Project Shell',
  'durable.progress.authorizedProjectShellRunning': 'Running the command in the authorized Project Shell',
  'durable.progress.projectFileCommitting': 'Committing the Project file atomically',
  'durable.progress.assetMetadataAuthorizing': 'Authorizing asset access',
  'durable.progress.assetMetadataRead': 'Asset technical metadata read',
  'durable.progress.assetCatalogReading': 'Reading the asset catalog',
  'durable.progress.assetCatalogRead': 'Asset catalog read completed',
  'durable.progress.assetCollecting': 'Collecting the verified asset',
  'durable.progress.assetProjecting': 'Projecting the integrity-checked asset to the Vevavi',
  'durable.progress.assetMutationSaved': 'Asset operation persisted atomically',
  'durable.progress.htmlBuilding': 'Building and verifying self-contained HTML',
  'durable.progress.htmlPublished': 'HTML Asset Version published atomically',
  'durable.progress.imageTransforming': 'Transforming and checking integrity for one image Asset Version',
  'durable.progress.imagePublished': 'Image Asset Version published atomically',

  'durable.direct.imageRecovered': 'The image recovered after the app restart and was placed on the Vevavi',
  'durable.direct.videoRecovered': 'The video recovered after the app restart and was placed on the Vevavi',
  'durable.direct.cancelled': 'This generation was cancelled when the app exited. Start it again',
  'durable.direct.needsAttention':
    'The app could not confirm whether this generation finished. Check the Vevavi result before starting it again',
  'durable.direct.failed': 'The app could not recover this generation after restart. Start it again',

  'notice.damaged':
    'On the canvas “{{vevavi}}” of the Project “{{project}}”, a part of {{what}} is damaged and was left out. Everything else is there.',
  'notice.card': 'the card “{{title}}”',
  'notice.version': 'an earlier version of the card “{{title}}”',
  'notice.material': 'what the library knows of “{{title}}”',
  'notice.message': 'a message',
  'notice.task': 'the task “{{title}}”',
  'notice.undoStep': 'the undo step “{{title}}”',
  'notice.untitled': 'untitled',
  'notice.closedFiles':
    'These files cannot be read, and are missing from what the folder says of this Project: {{files}}. They are tried again with every change.',
  'notice.noFiles':
    'These files are links, or closed to Ambrel, and were not read: {{files}}. Their cards show what else is known of them. Put files there that Ambrel may read to go on with them.',
  'notice.keptFiles':
    'Ambrel ended in the middle of a change. These files had to give way, and were kept in the folder of this Project: {{files}}.',
  'notice.damagedVevavies':
    'What the folder says of these Vevavies is damaged, so they are shown as they were last backed up there: {{files}}. Changes since then may be missing.',
  'notice.leftOut':
    'Parts of the folder of this Project are missing or damaged, so it was opened without {{files}}. Everything else is there. Damaged files were moved to {{path}} in the folder.',
  'notice.libraryList': 'the list of its library (collections, favorites, and files that are on no canvas)',
  'notice.transcript': 'what the agent remembers of the conversation “{{title}}”',
  'notice.otherProject':
    'Another Project lies in the folder that this one had: {{path}}. Nothing there was changed. Put the folder of this Project back, or open it at its new place.',
  'notice.newerVersion':
    'A newer version of Ambrel has worked in this Project: {{path}}. Update Ambrel to go on here. Nothing was changed.',
  'notice.keptBeside':
    'This Project was also changed elsewhere at the same time, and the two could not be joined. What came from there is kept in {{path}}. You can open that folder as a Project.\nConnections and conversations stay apart from now on. To share them again, one of you removes the Project from Ambrel, and imports its folder after the other one has changed something.',
  'notice.broughtMemories':
    'This Project came with what the Agents of others have remembered of it. Your Agent will know it, too, from your next message on. Tell it what to forget.\n{{list}}',
  'notice.broughtSkills':
    'Others have put Skills into this Project. Your Agent can use them from your next message on.\n{{list}}',
  'notice.unreadable':
    'This Project was changed elsewhere, but that could not be read. Nothing was changed here or in {{path}}. Ambrel tries again when you next open the Project.',
} as const);
