# Installs the libraries into a directory of their own, builds a project against the package and runs it.
set(prefix ${BUILD}/installed)
file(REMOVE_RECURSE ${prefix} ${BUILD}/consumer)
foreach(step
    "--install;${BUILD};--prefix;${prefix}"
    "-G;${GENERATOR};-S;${CONSUMER};-B;${BUILD}/consumer;-DCMAKE_PREFIX_PATH=${prefix}"
    "--build;${BUILD}/consumer")
  execute_process(COMMAND ${CMAKE_COMMAND} ${step} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
endforeach()
execute_process(COMMAND ${BUILD}/consumer/consumer COMMAND_ERROR_IS_FATAL ANY)
