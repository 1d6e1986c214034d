include(${CMAKE_CURRENT_LIST_DIR}/VendramixTargets.cmake)

if(MSVC)
    get_filename_component(libraries ${CMAKE_CURRENT_LIST_DIR}/../.. ABSOLUTE)
    get_target_property(configurations Vendramix::API IMPORTED_CONFIGURATIONS)
    foreach(configuration ${configurations})
        set_target_properties(Vendramix::API PROPERTIES IMPORTED_IMPLIB_${configuration} ${libraries}/VendramixAPI.lib)
    endforeach()
endif()
