# Read by ctest, which knows `program` and `emulator`: makes a test of each suite in the program.
#
# A suite has a process of its own, since shared instances and their threads outlive whoever first asked for them.
execute_process(COMMAND ${emulator} ${program} --gtest_list_tests OUTPUT_VARIABLE listing COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCHALL "(^|\n)[A-Za-z0-9_/]+\\." suites "${listing}")
if(NOT suites)
    message(FATAL_ERROR "${program} has no tests")
endif()

get_filename_component(folder ${program} DIRECTORY)
foreach(suite ${suites})
    string(REGEX REPLACE "[\n.]" "" suite ${suite})
    add_test(${suite} ${emulator} ${program} --gtest_brief=1 --gtest_filter=${suite}.*)
    set_tests_properties(${suite} PROPERTIES TIMEOUT 600 SKIP_RETURN_CODE 77
                         ENVIRONMENT "XDG_DATA_HOME=${folder}/data/${suite};LD_LIBRARY_PATH=${folder}")
endforeach()
